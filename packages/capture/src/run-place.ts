import { z } from "zod";

/** The log that a run belongs to, and who this person is in it. */
export const RunPlace = z.object({
  backend: z.enum(["local", "hosted"]),
  /** As requests name it; null is Personal, or the sign-in's own. */
  workspace: z.string().nullable(),
  /** A hosted service puts its own in the place of these two. */
  tenantId: z.guid(),
  workspaceId: z.guid(),
  principalId: z.guid(),
});
export type RunPlace = z.infer<typeof RunPlace>;
