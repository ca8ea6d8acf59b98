import { describe, expect, test } from "vitest";
import type { ShellState } from "../../shared/shell-state.ts";
import { cloudState, localState } from "../lib/test-state.ts";
import { backendLabel, captureLine, pickView, viewToggle } from "./view-toggle.ts";

const NOTE = "Changes what you see, not where sessions go.";
const noLocal = { available: { local: false, hosted: true } };
const noCloud = { available: { local: true, hosted: false }, apiUrl: null };
const signedOut = { auth: { status: "signed-out" }, ready: false } as const;

test.each<[ShellState, string, string]>([
  [localState(), "Showing Local: what is saved on this device.", "done"],
  [
    localState({ localDaemon: "down" }),
    "Quillmere Local is not answering on this device. Starting it again.",
    "wait",
  ],
  [localState({ ready: false }), "Quillmere Local is not set up on this device.", "off"],
  [cloudState({ apiUrl: null, ready: false }), "No Quillmere API is configured.", "off"],
  [
    cloudState({ auth: { status: "signing-in" }, ready: false }),
    "Signing in to api.example.com",
    "wait",
  ],
  [cloudState({ apiUrl: "http://127.0.0.1:4000/v1" }), "Connected to 127.0.0.1:4000", "done"],
  [cloudState(signedOut), "Signed out of api.example.com", "off"],
])("the switch says what shows, and whether it can be reached", (state, sentence, dot) => {
  expect(backendLabel(state)).toBe(sentence);
  const tooltip = `${sentence.replace(/\.$/, "")}. ${NOTE}`;
  const { [state.backend]: shown } = viewToggle(state).segments;
  expect(viewToggle(state)).toMatchObject({ dot, tooltip });
  expect(shown.tooltip).toBe(tooltip);
});

describe("picking", () => {
  test.each<[string, ShellState, "local" | "hosted", ReturnType<typeof pickView>]>([
    ["Local", cloudState(), "local", "switch"],
    ["Local before it is set up", cloudState(noLocal), "local", "set-up"],
    ["Cloud", localState(), "hosted", "switch"],
    ["what shows already", localState(), "local", undefined],
    ["Cloud in an app that stays on Local", localState({ pinned: "local" }), "hosted", undefined],
    [
      "Local in an app that stays on the cloud",
      cloudState({ pinned: "hosted" }),
      "local",
      undefined,
    ],
  ])("%s", (_, state, side, next) => {
    expect(pickView(state, side)).toBe(next);
  });

  test.each<[string, ShellState, boolean, boolean]>([
    ["both are there", cloudState(), false, false],
    ["Local can be set up", cloudState(noLocal), false, false],
    ["there is no service", localState(noCloud), false, true],
    ["there is no service, but Cloud shows", cloudState(noCloud), false, false],
    ["the app stays on Local", localState({ pinned: "local" }), false, true],
    ["the app stays on the cloud", cloudState({ pinned: "hosted" }), true, false],
  ])("is possible as far as %s", (_, state, local, hosted) => {
    const { segments } = viewToggle(state);
    expect([segments.local.disabled, segments.hosted.disabled]).toEqual([local, hosted]);
  });
});

test.each([
  ["Quillmere Local, for one repository", "Quillmere Local, for one repository"],
  ["", "Local"],
])("the place of new sessions is named in the tool's words, else by its view", (line, place) => {
  const state = cloudState({ machine: { capture: "local", line, askMoveBack: false } });
  expect(captureLine(state)).toEqual({
    text: "Capture: Local",
    tooltip: `New sessions on this device save to ${place}. Switching the view does not change this.`,
  });
});

test("without a place for new sessions there is no line", () => {
  expect(captureLine(cloudState())).toBeUndefined();
});
