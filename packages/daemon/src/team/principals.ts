import {
  mutateLocalWorkspaces,
  readLocalWorkspaces,
} from "@quillmere/api-client/local-workspaces.ts";
import { teamPrincipalId } from "@quillmere/api-client/team-principal.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

/** Random ids say "4" here. The ids that a person has on all computers say "5". */
const RANDOM_ID = /^.{14}4/;

/**
 * A team's workspace that was made while nobody was signed in has a random id for its person. They
 * get their own before the team's store is opened. Blocks while another program changes the file.
 */
export function moveRandomPrincipals(env: Environment): void {
  const userId = signedInUser(env);
  const isRandom = ({ principalId }: { principalId: string }) => RANDOM_ID.test(principalId);
  if (!userId || !readLocalWorkspaces(env).teams.some(isRandom)) return;
  mutateLocalWorkspaces(env, (file) => {
    for (const team of file.teams.filter(isRandom)) {
      team.previousPrincipalIds = [...(team.previousPrincipalIds ?? []), team.principalId];
      team.principalId = teamPrincipalId(team.orgId, userId);
    }
    return { write: true, result: undefined };
  });
}
