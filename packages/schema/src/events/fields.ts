import { z } from "zod";

/** Text that says something. */
export const filled = z.string().min(1);

/** A whole number of at least 0. */
export const count = z.int().min(0);

/** A whole number above 0. */
export const positive = z.int().min(1);

/** Text of `min` to `max` characters once the white space around it is gone; kept without it. */
export const trimmed = (min: number, max: number) => z.string().trim().min(min).max(max);

export const inWorkspace = { workspaceId: z.guid() };

export const inSession = { sessionId: z.guid(), workspaceId: z.guid() };

/** Whether an update sets any field besides `identity`, those that name its object. */
export function changesMoreThan(identity: object) {
  return (update: object) =>
    Object.entries(update).some(([field, value]) => value !== undefined && !(field in identity));
}
