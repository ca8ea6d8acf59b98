import { z } from "zod";
import type { LocalTeamInvitation, TeamMember } from "../bridge/teams.ts";
import { EMAIL } from "../ids.ts";
import type { SetupStatus } from "../setup-checklist.ts";
import { mutation, NoInput, query, typedText } from "./procedure.ts";

export interface WorkspaceProfile {
  name: string | null;
  /** An https address. */
  imageUrl: string | null;
  /** False while the name is one that nobody picked. */
  chosen: boolean;
}

/** The service withdraws what is gone without a word: whoever withdraws looks first, and says this. */
export const INVITATION_GONE = "That invitation is no longer open. Whoever had it may have joined.";

export const workspaceProcedures = {
  "workspace.finishSetup": mutation(NoInput).answers<{ finishedAt: string }>(),
  "workspace.get": query(NoInput).answers<WorkspaceProfile>(),
  "workspace.invite": mutation(
    z.object({
      email: z.string().trim().max(320).regex(EMAIL, "That does not look like an e-mail address."),
    }),
    // Not every service names the address again.
  ).answers<{ email?: string }>(),
  /** `invitations` is there for admins only, and tells the reader that they are one. */
  "workspace.members": query(NoInput).answers<{
    members: TeamMember[];
    invitations?: LocalTeamInvitation[];
  }>(),
  "workspace.rename": mutation(z.object({ name: typedText(80, "The name") })).answers<{
    name: string;
  }>(),
  "workspace.revokeInvitation": mutation(z.object({ id: z.string().min(1) })).answers<null>(),
  "workspace.setup": query(NoInput).answers<SetupStatus>(),
};
