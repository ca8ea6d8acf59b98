import { teamsHere } from "@quillmere/api-client/local-workspaces.ts";
import type { CaptureLog } from "@quillmere/capture/capture-log.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { allowsHarness, readTeamPolicy } from "./team-policies.ts";

/** The given logs, of which those of teams now take only the agents that the team's admins allow. */
export function asTeamsAllow(logs: CaptureLog[], env: Environment): CaptureLog[] {
  const teams = teamsHere(env);
  return logs.map((log) => {
    const team = teams.find(({ workspaceId }) => workspaceId === log.workspace.workspaceId);
    const policy = team && readTeamPolicy(team.orgId, env);
    if (!policy?.allowedHarnesses) return log;
    return { ...log, takes: (harness) => allowsHarness(policy, harness) };
  });
}
