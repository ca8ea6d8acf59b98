import { describe, expect, test } from "vitest";
import type { ShellState } from "../../shared/shell-state.ts";
import { ada, cloudState, fernhill, harbour, localState } from "../lib/test-state.ts";
import { hostedRenameTarget } from "./use-workspace-rename.ts";
import {
  menuNote,
  switcherTooltip,
  workspaceActions,
  workspaceSections,
  workspaceTitle,
} from "./workspace-menu-model.ts";

const teams = { localTeams: [harbour, fernhill] };
const perTeam = { ...teams, localPerTeam: true };
const signedOut = { auth: { status: "signed-out" }, hostedAccount: null } as const;
const own = { ...fernhill, role: "org:admin", signIn: true };
const other = { ...harbour, role: "org:member", signIn: false };

/** "section/row" with what choosing it asks for. */
const picks = (state: ShellState) =>
  Object.fromEntries(
    workspaceSections(state).flatMap(({ label, rows }) =>
      rows.map(({ name, pick }) => [`${label}/${name}`, pick]),
    ),
  );

test.each<[ShellState, string, string]>([
  [localState(), "This device", "This device, showing Local"],
  [localState({ ...perTeam, localWorkspace: harbour }), "Harbour", "Harbour, on Local"],
  [localState(perTeam), "Personal", "Personal, on Local"],
  [cloudState(signedOut), "Not signed in", "Not signed in, showing Cloud"],
  [cloudState({ hostedWorkspace: harbour }), "Harbour", "Harbour, showing Cloud"],
  [cloudState(), "Workspace", "Workspace, showing Cloud"],
])("the window's workspace has a name", (state, title, tooltip) => {
  expect(workspaceTitle(state)).toBe(title);
  expect(switcherTooltip(state)).toBe(tooltip);
});

describe("choosing", () => {
  test("one of two views switches between them", () => {
    expect(picks(localState())).toEqual({
      "Local/Local": undefined,
      "Cloud/Cloud": { kind: "view", side: "hosted" },
    });
  });

  test("a workspace names it, Personal and the sign-in's own are named by none", () => {
    const state = cloudState({
      ...perTeam,
      hostedWorkspaces: [own, other],
      hostedWorkspace: harbour,
    });
    expect(picks(state)).toEqual({
      "Local/Personal": { kind: "local", orgId: null },
      "Local/Harbour": { kind: "local", orgId: "org_H" },
      "Local/Fernhill": { kind: "local", orgId: "org_F" },
      "Cloud/Fernhill": { kind: "hosted", orgId: null },
      "Cloud/Harbour": undefined,
    });
  });

  test("while Local is one place, this computer's team shows it and another one wants a repository", () => {
    expect(picks(cloudState({ ...teams, localTeam: harbour }))).toMatchObject({
      "Local/Harbour": { kind: "local", orgId: null },
      "Local/Fernhill": { kind: "add-repository", orgId: "org_F" },
    });
  });

  test("nothing changes in an app that stays on the cloud, and each row says so", () => {
    const state = cloudState({ ...teams, localTeam: harbour, pinned: "hosted" });
    expect(picks(state)).toMatchObject({
      "Local/Harbour": undefined,
      "Local/Fernhill": { kind: "add-repository", orgId: "org_F" },
    });
    const details = workspaceSections(state)[0]?.rows.map(({ detail }) => detail);
    const off = "Off: QUILLMERE_BACKEND keeps this app on the cloud";
    expect(details).toEqual([off, off]);
  });
});

test("a view that this computer does not have is left out", () => {
  const state = cloudState({ available: { local: false, hosted: true } });
  expect(Object.keys(picks(state))).toEqual(["Cloud/Cloud"]);
});

test("under Local workspaces the menu says that a repository may have several", () => {
  expect(menuNote(localState(teams))).toMatch(/^Switching changes what this window shows\./);
  expect(menuNote(localState())).toMatch(/^Changes what you see/);
});

test.each<[string, ShellState, string]>([
  ["on Local, signed out", localState(), "rename, make-team, sign-in, sign-up"],
  [
    "on Local with a team",
    localState({ ...teams, localTeam: harbour, hostedAccount: ada }),
    "repositories, rename, make-team, guide, sign-out",
  ],
  [
    "on Cloud without Local",
    cloudState({ available: { local: false, hosted: true } }),
    "rename, open-in-browser, sign-out",
  ],
])("what can be done %s", (_, state, actions) => {
  expect(workspaceActions(state).join(", ")).toBe(actions);
});

test.each<[string, Partial<ShellState>, ReturnType<typeof hostedRenameTarget>]>([
  ["its admin", { hostedWorkspaces: [own, other] }, { name: "Fernhill", admin: true }],
  [
    "no other member",
    { hostedWorkspaces: [own, other], hostedWorkspace: harbour },
    { name: "Harbour", admin: false },
  ],
  [
    "whoever the service lets, when no role is known",
    { workspace: { id: null, name: "Fernhill" } },
    { name: "Fernhill", admin: true },
  ],
  ["nobody who is signed out", { hostedWorkspaces: [own], ...signedOut }, undefined],
])("a hosted workspace is renamed by %s", (_, changes, target) => {
  expect(hostedRenameTarget(cloudState(changes))).toEqual(target);
});
