import { z } from "zod";
import { SHA256 } from "../ids.ts";
import { inSession, trimmed } from "./fields.ts";

export const ScreenshotRole = z.enum(["before", "after", "other"]);
export type ScreenshotRole = z.infer<typeof ScreenshotRole>;

export const ScreenshotMediaType = z.enum(["image/png", "image/jpeg", "image/webp", "image/gif"]);
export type ScreenshotMediaType = z.infer<typeof ScreenshotMediaType>;

export const ScreenshotAdded = z.object({
  ...inSession,
  screenshotId: z.guid(),
  role: ScreenshotRole,
  /** The pictures before and after of one screen share it. */
  label: trimmed(1, 120).optional(),
  /** The file or route that it shows. */
  path: z.string().max(500).optional(),
  mediaType: ScreenshotMediaType,
  sha256: z.string().regex(SHA256),
  /** At most 5 MiB. */
  byteSize: z.int().min(1).max(5_242_880),
});
export type ScreenshotAdded = z.infer<typeof ScreenshotAdded>;
