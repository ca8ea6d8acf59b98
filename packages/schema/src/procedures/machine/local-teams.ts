import { z } from "zod";
import type { WaitingInvitation } from "../../bridge/teams.ts";
import { mutation, NoInput, query, typedText } from "../procedure.ts";

export interface TeamOrganisation {
  orgId: string;
  name: string;
}

/** Teams whose members keep their work on their own computers. */
export const localTeamProcedures = {
  "localTeams.accept": mutation(
    z.object({ invitationId: z.string().min(1) }),
  ).answers<TeamOrganisation>(),
  "localTeams.create": mutation(
    z.object({ name: typedText(80, "The name") }),
  ).answers<TeamOrganisation>(),
  "localTeams.invited": query(NoInput).answers<{
    invitations: WaitingInvitation[];
  }>(),
};
