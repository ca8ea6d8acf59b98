import { describe, expect, test } from "vitest";
import type { ShellState } from "../../shared/shell-state.ts";
import { ada, cloudState, fernhill, harbour, localState } from "../lib/test-state.ts";
import { choiceName, cloudChoice, localChoice } from "./view-choice.ts";
import { viewFootnote } from "./view-words.ts";

const NOTE = "Changes what you see, not where sessions go.";

describe("the Local view", () => {
  test.each<[string, ShellState, string, string]>([
    [
      "nobody is signed in",
      localState(),
      "On this device, no sign-in",
      `Show Local: what is saved on this device. ${NOTE}`,
    ],
    [
      "the person has no Local team",
      cloudState(),
      "On this device, no Local team yet",
      `Show Local: what is saved on this device. ${NOTE}`,
    ],
    [
      "all of Local is shared with one team",
      cloudState({ localTeam: harbour, localTeams: [harbour] }),
      "Harbour, on this device",
      `Show Local: Harbour, with what is saved on this device. ${NOTE}`,
    ],
    [
      "each team has a workspace and Personal shows",
      localState({ localPerTeam: true, localTeams: [harbour] }),
      "Personal, on this device",
      `Show Local: what is saved on this device. ${NOTE}`,
    ],
    [
      "Local is not set up yet",
      cloudState({ available: { local: false, hosted: true } }),
      "On this device, no Local team yet",
      "Set up Quillmere Local on this Mac",
    ],
    [
      "the app was started for the cloud",
      cloudState({ pinned: "hosted", localTeam: harbour }),
      "Off: QUILLMERE_BACKEND keeps this app on the cloud",
      "This app was started with QUILLMERE_BACKEND=hosted, so it stays on the cloud.",
    ],
  ])("when %s", (_, state, detail, tooltip) => {
    expect(localChoice(state)).toMatchObject({ detail, tooltip });
  });
});

describe("the Cloud view", () => {
  test.each<[string, ShellState, string, string]>([
    [
      "nobody is signed in",
      localState(),
      "Sign in to your team's workspace",
      `Show Cloud: your team's workspace in Quillmere's cloud. ${NOTE}`,
    ],
    [
      "the sign-in has a team",
      cloudState({ team: { name: " Fernhill ", webUrl: "" } }),
      "Fernhill, in Quillmere's cloud",
      `Show Cloud: Fernhill in Quillmere's cloud. ${NOTE}`,
    ],
    [
      "another workspace was chosen",
      cloudState({ team: { name: "Fernhill", webUrl: "" }, hostedWorkspace: harbour }),
      "Harbour, in Quillmere's cloud",
      `Show Cloud: Harbour in Quillmere's cloud. ${NOTE}`,
    ],
    [
      "only the shown workspace's name is known",
      cloudState({ workspace: { id: null, name: "Fernhill" } }),
      "Fernhill, in Quillmere's cloud",
      `Show Cloud: Fernhill in Quillmere's cloud. ${NOTE}`,
    ],
    [
      "the app was started for Local",
      localState({ pinned: "local" }),
      "Off: QUILLMERE_BACKEND keeps this app on Local",
      "This app was started with QUILLMERE_BACKEND=local, so it stays on Local.",
    ],
  ])("when %s", (_, state, detail, tooltip) => {
    expect(cloudChoice(state)).toMatchObject({ detail, tooltip });
  });

  test.each([
    [ada, "ada@example.com"],
    [{ ...ada, email: null }, "Ada Moreno"],
    [{ ...ada, email: null, name: null }, "api.example.com"],
  ])("without a team it names the account: %o", (user, who) => {
    const state = cloudState({ auth: { status: "signed-in", user } });
    expect(cloudChoice(state).detail).toBe(`In Quillmere's cloud, as ${who}`);
  });

  test("a Local team is never taken for the hosted one", () => {
    const state = localState({ hostedAccount: ada, workspace: { id: null, name: "Harbour" } });
    expect(cloudChoice(state).detail).toBe("In Quillmere's cloud, as ada@example.com");
  });

  test.each([
    ["https://api.example.com", "Cloud"],
    ["https://staging.example.com", "Cloud Staging"],
    ["https://api-staging.example.com:8443", "Cloud Staging"],
    ["https://prestaging.example.com", "Cloud"],
    ["http://localhost:4000", "Cloud Dev"],
    ["http://[::1]:4000", "Cloud Dev"],
    ["http://api.localhost", "Cloud Dev"],
    ["127.0.0.1:4000", "Cloud Dev"],
    [null, "Cloud"],
  ])("at %s it is called %s", (apiUrl, name) => {
    expect(choiceName(cloudChoice(cloudState({ apiUrl })))).toBe(name);
  });
});

test.each([
  [undefined, NOTE],
  [
    { capture: "hosted", line: "", askMoveBack: false } as const,
    "Changes what you see. New sessions on this device save to Cloud.",
  ],
])("the menu says that the view is not where sessions go", (machine, footnote) => {
  expect(viewFootnote(cloudState({ machine, localTeam: fernhill }))).toBe(footnote);
});
