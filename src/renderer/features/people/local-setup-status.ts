import {
  emptySetupStatus,
  type SetupStatus,
  teamKeyStateOf,
} from "@quillmere/schema/setup-checklist.ts";
import { membersOf } from "@quillmere/ui/teams/local-checklist-words.ts";
import { keyStatusOf } from "@quillmere/ui/teams/team-key.ts";
import type { Bridge } from "../../../shared/bridge.ts";
import type { LocalTeamOption, ShellState } from "../../../shared/shell-state.ts";
import { accountOf } from "../../lib/account.ts";
import type { DesktopApi } from "../../lib/procedures.ts";
import { perTeamMode } from "../../workspace/local-workspaces.ts";

/** The team whose set-up People tells of. */
export function localSetupTeam(state: ShellState): LocalTeamOption | undefined {
  if (perTeamMode(state)) return state.localWorkspace ?? undefined;
  return (accountOf(state) && state.localTeam) || undefined;
}

interface Reach {
  api: Pick<DesktopApi, "query">;
  bridge: Pick<Bridge, "team" | "local">;
}

/** What this computer knows of a Local team. What cannot be read shows as still to be done. */
export async function localSetupStatus(
  { api, bridge }: Reach,
  { orgId, name }: LocalTeamOption,
  isPerTeam: boolean | undefined,
): Promise<SetupStatus> {
  // This computer has its team's list at the latest when it answers.
  const told = await orNothing(api.query("workspace.setup"));
  const file = await orNothing(bridge.team.localTeamMembers());
  const members = file?.orgId === orgId ? file : undefined;
  const saved = await orNothing(bridge.local.repositoryLocalWorkspaces());
  const repositories = saved?.repositories.filter((repository) =>
    isPerTeam ? membersOf(repository, false).includes(orgId) : repository.backend === "local",
  );
  const keys = repositories?.length ? await orNothing(bridge.team.keys()) : undefined;
  const paths = new Set(repositories?.map(({ path }) => path));
  const sharing = (keys?.repositories ?? []).filter(
    ({ path, remote, error }) => paths.has(path) && remote && error === null,
  );
  return {
    ...emptySetupStatus("local"),
    workspaceId: orgId,
    skipped: told?.skipped ?? [],
    finishedAt: told?.finishedAt ?? null,
    workspace: { name, chosen: true },
    team: members
      ? {
          admin: members.admin,
          members: members.members.length,
          invitations: members.invitations?.length ?? null,
        }
      : null,
    repositories: repositories?.map((repository) => repository.name).sort() ?? null,
    teamKey: teamKeyStateOf(sharing.map(keyStatusOf)),
  };
}

async function orNothing<Value>(read: Promise<Value>): Promise<Value | undefined> {
  try {
    return await read;
  } catch {
    return undefined;
  }
}
