import { describe, expect, test } from "vitest";
import { ada, cloudState, fernhill, harbour, localState } from "../lib/test-state.ts";
import { hostedWorkspaceChoices } from "./hosted-workspaces.ts";
import { localMenuRows } from "./local-workspaces.ts";
import { localWorkspaceOptIn, repositoryWorkspaceOptions } from "./repository-workspaces.ts";

const teams = [harbour, fernhill];

/** "* Name, action: detail", the star on the row that shows. */
const localRows = (state: Parameters<typeof localMenuRows>[0]) =>
  localMenuRows(state).map(
    ({ selected, name, action, detail }) => `${selected ? "* " : ""}${name}, ${action}: ${detail}`,
  );

describe("the menu's Local rows", () => {
  test("without Local teams there are none, whatever the mode", () => {
    expect(localMenuRows(localState())).toEqual([]);
    expect(localMenuRows(localState({ localPerTeam: true }))).toEqual([]);
  });

  test("where each team has a workspace, they count their repositories", () => {
    const counts = { personal: 1, [harbour.orgId]: 3 };
    const state = localState({
      localPerTeam: true,
      localTeams: teams,
      localWorkspace: harbour,
      localRepositoryCounts: counts,
    });
    expect(localRows(state)).toEqual([
      "Personal, switch: On this device, 1 repository",
      "* Harbour, switch: On this device, 3 repositories",
      "Fernhill, switch: On this device, no repositories yet",
    ]);
    expect(localRows({ ...state, localWorkspace: null })[0]).toMatch(/^\* Personal/);
    expect(localRows({ ...state, backend: "hosted" }).join()).not.toContain("*");
  });

  test("while Local is one place, only this computer's team shows it", () => {
    const state = localState({ localTeams: teams, localTeam: fernhill, hostedAccount: ada });
    expect(localRows(state)).toEqual([
      "Harbour, explain: On this device, no repositories yet",
      "* Fernhill, switch: On this device, everything on Local for now",
    ]);
  });

  test("signed out, no team counts as this computer's and the device stands first", () => {
    expect(localRows(localState({ localTeams: teams, localTeam: fernhill }))).toEqual([
      "* Local, switch: On this device, everything on Local for now",
      "Harbour, explain: On this device, no repositories yet",
      "Fernhill, explain: On this device, no repositories yet",
    ]);
  });
});

describe("the menu's Cloud rows", () => {
  const own = { ...fernhill, role: "org:admin", signIn: true };
  const other = { ...harbour, role: null, signIn: false };

  test("one workspace needs no choice, and neither does somebody signed out", () => {
    expect(hostedWorkspaceChoices(cloudState({ hostedWorkspaces: [own] }))).toEqual([]);
    expect(hostedWorkspaceChoices(localState({ hostedWorkspaces: [own, other] }))).toEqual([]);
  });

  test("who was taken off the sign-in's own can go to the one that is left", () => {
    const left = hostedWorkspaceChoices(cloudState({ hostedWorkspaces: [other] }));
    expect(left).toMatchObject([{ orgId: "org_H", selected: false }]);
  });

  test("the sign-in's own workspace is asked for without a name", () => {
    const state = cloudState({
      hostedWorkspaces: [own, other],
      apiUrl: "https://staging.example.com",
    });
    expect(hostedWorkspaceChoices(state)).toMatchObject([
      { id: "org_F", orgId: undefined, detail: "Cloud Staging, admin", selected: true },
      { id: "org_H", orgId: "org_H", detail: "Cloud Staging", selected: false },
    ]);
    const chosen = hostedWorkspaceChoices({ ...state, hostedWorkspace: harbour });
    expect(chosen.map(({ selected }) => selected)).toEqual([false, true]);
  });
});

describe("the workspaces offered for a repository", () => {
  const options = [{ orgId: "personal", name: "Personal" }, ...teams];

  test("are none without Local teams", () => {
    expect(repositoryWorkspaceOptions(localState())).toBeUndefined();
  });

  test("begin unchosen while Local is one place, and say what a choice does", () => {
    const state = localState({ localTeams: teams, localTeam: harbour, hostedAccount: ada });
    expect(repositoryWorkspaceOptions(state)).toEqual({
      options,
      initial: "",
      unchosen: "Not chosen yet",
      note: "Choosing a workspace for each repository gives each team its own workspace. Personal then stays on this Mac and no one else sees it. Repositories you already turned on move to Harbour.",
    });
    expect(localWorkspaceOptIn({ ...state, hostedAccount: null })).toMatch(
      /no one else sees it\.$/,
    );
  });

  test("begin at the workspace that the window shows", () => {
    const state = localState({ localPerTeam: true, localTeams: teams, localWorkspace: harbour });
    expect(repositoryWorkspaceOptions(state)).toEqual({ options, initial: "org_H" });
    expect(repositoryWorkspaceOptions({ ...state, backend: "hosted" })?.initial).toBe("personal");
  });
});
