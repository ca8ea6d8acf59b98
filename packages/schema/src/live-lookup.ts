import { z } from "zod";
import { IsoDateTime } from "./events/envelope.ts";

const NO_REPO_NAME = "not a repo name like github.com/acme/api";

/** A repository as the team map names it. */
export const LookupRepo = z
  .string()
  .max(200, NO_REPO_NAME)
  .regex(/^[a-z0-9][a-z0-9.-]*(?::[0-9]+)?(?:\/[a-z0-9._~-]+)+$/, NO_REPO_NAME);
export type LookupRepo = z.infer<typeof LookupRepo>;

const rule = { id: z.guid(), at: IsoDateTime };

/** Whose lookups this computer answers. It never leaves the computer, nor do the records below. */
export const LookupSharingRule = z.discriminatedUnion("share", [
  z.strictObject({ share: z.literal("repo"), ...rule, repo: LookupRepo }),
  z.strictObject({ share: z.literal("team"), ...rule }),
  z.strictObject({ share: z.literal("off"), ...rule }),
]);
export type LookupSharingRule = z.infer<typeof LookupSharingRule>;

export const LookupOutcome = z.enum(["answered", "nothing", "denied", "unreachable"]);
export type LookupOutcome = z.infer<typeof LookupOutcome>;

/** One lookup, kept by the computer that asked and by the one that answered. */
export const LiveLookupRecord = z.strictObject({
  requestId: z.guid(),
  role: z.enum(["asked", "answered"]),
  at: IsoDateTime,
  peer: z.strictObject({ principalId: z.string().min(1).max(200), deviceId: z.guid().optional() }),
  query: z.string().min(1).max(4000),
  repo: LookupRepo.optional(),
  outcome: LookupOutcome,
  /** The events that the answer cited. */
  eventIds: z.array(z.string().min(1).max(64)).max(20),
});
export type LiveLookupRecord = z.infer<typeof LiveLookupRecord>;
