import type { ShellState, ShellUser } from "../../shared/shell-state.ts";

export const ada: ShellUser = { id: "user_1", name: "Ada Moreno", email: "ada@example.com" };

export const harbour = { orgId: "org_H", name: "Harbour" };
export const fernhill = { orgId: "org_F", name: "Fernhill" };

/** Somebody signed in who looks at the hosted workspace, on a computer that has Local too. */
const cloud: ShellState = {
  backend: "hosted",
  available: { local: true, hosted: true },
  pinned: null,
  apiUrl: "https://api.example.com",
  auth: { status: "signed-in", user: ada },
  hostedAccount: ada,
  team: null,
  localTeam: null,
  localTeams: [],
  localWorkspace: null,
  localPerTeam: false,
  localRepositoryCounts: {},
  hostedWorkspaces: [],
  hostedWorkspace: null,
  deviceName: null,
  workspace: { id: null, name: null },
  ready: true,
  generation: 1,
  webUrl: "https://app.example.com",
  sidebarWidth: 232,
};

export const cloudState = (change: Partial<ShellState> = {}): ShellState => ({
  ...cloud,
  ...change,
});

/** Nobody signed in, looking at Local. */
export const localState = (change: Partial<ShellState> = {}): ShellState => ({
  ...cloud,
  backend: "local",
  auth: { status: "not-required" },
  hostedAccount: null,
  ...change,
});
