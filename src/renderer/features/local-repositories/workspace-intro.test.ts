import { expect, test } from "vitest";
import { PERSONAL_WORKSPACE, type ShellState } from "../../../shared/shell-state.ts";
import { fernhill, localState } from "../../lib/test-state.ts";
import { workspaceIntro } from "./workspace-intro.ts";

const teams = { localTeams: [fernhill] };
const perTeam = { ...teams, localPerTeam: true };
const counts = { localRepositoryCounts: { [fernhill.orgId]: 1 } };

test.each<[string, ShellState, string | undefined, string | undefined]>([
  ["no workspace", localState(perTeam), undefined, undefined],
  ["a team that is gone", localState(perTeam), "gone", undefined],
  ["one with repositories", localState({ ...perTeam, ...counts }), fernhill.orgId, undefined],
  ["an empty team", localState(perTeam), fernhill.orgId, "Fernhill has no repositories yet."],
  ["an empty Personal", localState(perTeam), PERSONAL_WORKSPACE, "Personal has no repositories"],
  [
    "a team before any choice",
    localState(teams),
    fernhill.orgId,
    "Until then, everything on Local",
  ],
  ["Personal before any choice", localState(teams), PERSONAL_WORKSPACE, undefined],
])("%s", (_name, state, workspace, expected) => {
  const intro = workspaceIntro(state, workspace);
  if (expected) expect(intro).toContain(expected);
  else expect(intro).toBeUndefined();
});
