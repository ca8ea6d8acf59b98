import { expect, test } from "vitest";
import {
  clampSidebarWidth,
  isStorableTabs,
  localTeamShown,
  type ShellState,
  windowWorkspaceOrg,
} from "./shell-state.ts";

const ada = { id: "user_ada", name: "Ada", email: null };
const team = { orgId: "org_A1", name: "Harbour" };
const state: ShellState = {
  backend: "local",
  available: { local: true, hosted: true },
  pinned: null,
  apiUrl: "https://api.example.com",
  auth: { status: "not-required" },
  hostedAccount: null,
  team: null,
  localTeam: team,
  localTeams: [team],
  localWorkspace: team,
  localPerTeam: true,
  localRepositoryCounts: {},
  hostedWorkspaces: [],
  hostedWorkspace: { orgId: "org_B2", name: "Fernhill" },
  deviceName: null,
  workspace: { id: null, name: null },
  ready: true,
  generation: 0,
  webUrl: "http://localhost:3000",
  sidebarWidth: 232,
};

test("a window names the workspace of the backend it shows, never the other's", () => {
  expect(windowWorkspaceOrg(state)).toBe("org_A1");
  expect(windowWorkspaceOrg({ ...state, backend: "hosted" })).toBe("org_B2");
  expect(windowWorkspaceOrg({ ...state, localWorkspace: null })).toBeNull();
});

test("with one Local mode for all, the team shows only to somebody with an account", () => {
  const single = { ...state, localPerTeam: false };
  expect(localTeamShown(single)).toBeNull();
  expect(localTeamShown({ ...single, hostedAccount: ada })).toEqual(team);
});

test.each([
  [500, 360],
  [100, 232],
  [300.6, 301],
  [Number.NaN, 232],
  ["300", 232],
])("a sidebar width of %s gives %s", (width, clamped) => {
  expect(clampSidebarWidth(width)).toBe(clamped);
});

test("a tab set is a record of at most 262144 characters", () => {
  const ofLength = (length: number) => ({ a: "x".repeat(length - '{"a":""}'.length) });
  expect([{}, ofLength(262_144)].every(isStorableTabs)).toBe(true);
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  expect([ofLength(262_145), [], null, "x", cycle].some(isStorableTabs)).toBe(false);
});
