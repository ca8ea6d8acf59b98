import { localPerTeamMode } from "@quillmere/api-client/local-routes.ts";
import {
  type LocalWorkspacesFile,
  readLocalWorkspaces,
} from "@quillmere/api-client/local-workspaces.ts";
import { readWorkspacesFile } from "@quillmere/api-client/workspaces-file.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { ORG_ID } from "@quillmere/schema/ids.ts";
import type { LocalTeamOption } from "../../../shared/shell-state.ts";

export interface LocalFacts {
  teams: LocalTeamOption[];
  /** The team that the window was set to show, once it has a workspace here. */
  selected: LocalTeamOption | null;
  perTeam: boolean;
}

/** The Local teams of this computer. While its file cannot be read, those seen last stay. */
export function localWorkspaceFacts(
  env: Environment,
  { userId, chosen }: { userId: string | undefined; chosen: string | null },
  last: LocalFacts | undefined,
): LocalFacts {
  const perTeam = localPerTeamMode(env);
  let file: LocalWorkspacesFile;
  try {
    file = readLocalWorkspaces(env);
  } catch {
    const teams = last?.teams ?? [];
    return { teams, selected: last?.perTeam ? teamOf(teams, chosen) : null, perTeam };
  }
  const teams = localTeamOptions(env, userId, file.teams);
  const isPrepared = file.teams.some(({ orgId }) => orgId === chosen);
  return { teams, selected: perTeam && isPrepared ? teamOf(teams, chosen) : null, perTeam };
}

function teamOf(teams: LocalTeamOption[], orgId: string | null): LocalTeamOption | null {
  return teams.find((team) => team.orgId === orgId) ?? null;
}

/** The teams as the service listed them for this person, else those that have a workspace here. */
function localTeamOptions(
  env: Environment,
  userId: string | undefined,
  prepared: LocalTeamOption[],
): LocalTeamOption[] {
  const { list } = readWorkspacesFile(env);
  const isTheirs = userId !== undefined && list?.userId === userId;
  const listed = isTheirs ? list.workspaces.filter(({ localTeam }) => localTeam) : prepared;
  return listed
    .filter(({ orgId }, at) => {
      const isFirst = listed.findIndex((team) => team.orgId === orgId) === at;
      return isFirst && ORG_ID.test(orgId);
    })
    .map(({ orgId, name }) => ({
      orgId,
      name: name.trim() || prepared.find((team) => team.orgId === orgId)?.name || orgId,
    }));
}
