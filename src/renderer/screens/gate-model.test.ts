/*
 * Checks the functions that turn a shell state into the words and buttons of the gate, without
 * rendering anything. Each row gives only the fields that matter to it, and testState supplies the
 * rest of the state.
 */
import { expect, test } from "vitest";
import type { ShellState } from "../../shared/shell-state.ts";
import { testState } from "../test-bridge.ts";
import { gateView, hostOf, whoLine } from "./gate-model.ts";

const both = { local: true, hosted: true };
/**
 * The port is not the default one for https, because URL leaves a default port out of host and the
 * check of hostOf would then prove nothing about ports.
 */
const apiUrl = "https://api.quillmere.example:8443/v1";
const ada = { id: "u1", name: "Ada", email: "ada@example.com" };
/**
 * With neither name nor email, this user drives the fallbacks: "Switch to this account" on the
 * button, and the bare id in whoLine.
 */
const bo = { id: "u2", name: null, email: null };

// The second and third rows differ only in pinned, which takes the way to the hosted workspace
// away. The last row has a local backend and still gets the account question, because gateView
// looks at confirm-account before the backend.
test.each<[Partial<ShellState>, string, string[]]>([
  [{ backend: "local", available: { local: false, hosted: false } }, "gate-local", []],
  [
    { backend: "local", available: { local: false, hosted: true } },
    "gate-local",
    ["Use a hosted workspace"],
  ],
  [
    { backend: "local", available: { local: false, hosted: true }, pinned: "local" },
    "gate-local",
    [],
  ],
  [{ backend: "hosted", apiUrl: null }, "gate-no-api", []],
  [
    { backend: "hosted", apiUrl, available: both, auth: { status: "signed-out" } },
    "gate-sign-in",
    ["Sign in with your browser", "Use this device instead"],
  ],
  [
    { backend: "hosted", apiUrl, available: both, auth: { status: "signing-in" } },
    "gate-sign-in",
    ["Open the browser again", "Cancel"],
  ],
  [
    { backend: "local", auth: { status: "confirm-account", current: ada, next: bo } },
    "gate-confirm-account",
    ["Switch to this account", "Keep Ada"],
  ],
])("%j shows %s with the ways out %j", (state, gate, ways) => {
  const { testId, buttons } = gateView(testState(state));
  // Labels are compared in order, so the main button has to come first.
  expect([testId, buttons.map(({ label }) => label)]).toEqual([gate, ways]);
});

test("why the person was signed out is said", () => {
  const signedOut = { backend: "hosted", apiUrl } as const;
  const reason = "Your sign-in has ended.";
  const auth = { status: "signed-out", reason } as const;
  expect(gateView(testState({ ...signedOut, auth })).alert).toBe(reason);
  expect(gateView(testState(signedOut)).alert).toBeUndefined();
});

test.each([
  [ada, "Ada (ada@example.com)"],
  [{ ...ada, name: ada.email }, "ada@example.com"],
  [bo, "u2"],
])("%j reads as %s", (user, line) => {
  expect(whoLine(user)).toBe(line);
});

test("a host has its port, and other text stays", () => {
  // "elsewhere" does not parse as an address, so hostOf falls back to the text itself.
  expect([hostOf(apiUrl), hostOf("elsewhere")]).toEqual([
    "api.quillmere.example:8443",
    "elsewhere",
  ]);
});
