import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { expect, test } from "vitest";
import type { WatcherState } from "../watchers/watcher-manager.ts";
import { TrayIcon } from "./tray-icon.ts";

const user = { id: "user_ana", name: null, email: "ana@acme.example" };
const hosted = { backend: "hosted", ready: false, apiUrl: "https://api.acme.example" } as const;
const local = { backend: "local", apiUrl: null, auth: { status: "not-required" } } as const;

function showTray(watchers: WatcherState[] = [], isPaused = false) {
  const host = new FakeDesktopHost();
  const done: string[] = [];
  const icon = new TrayIcon({
    tray: host.tray,
    watching: { isPaused, states: () => watchers },
    runtimeItems: () => [{ label: "Desk: paused", enabled: false }],
    openApp: () => done.push("open"),
    newSession: () => done.push("new"),
    signIn: () => done.push("sign in"),
    togglePaused: () => done.push("toggle"),
    openPreferences: () => done.push("preferences"),
    quit: () => done.push("quit"),
  });
  icon.refresh();
  expect(host.tray.items).toEqual([]);
  icon.create();
  return { host, icon, done, labels: () => host.tray.items.map(({ label }) => label) };
}

test("the tray tells what the app does and leads back into it", () => {
  const { host, done, labels } = showTray(["running", "failed", "backoff"]);
  expect(labels()).toEqual([
    "Watching 2 of 3 repos (1 failed)",
    "Auth state unknown",
    "Desk: paused",
    undefined,
    "Open Quillmere",
    "New Session",
    "Sign in...",
    "Pause Watching",
    "Preferences...",
    undefined,
    "Quit Quillmere",
  ]);
  expect(host.tray.tooltip).toBe("Quillmere: Watching 2 of 3 repos (1 failed)");
  for (const label of labels().slice(4)) if (label) host.clickTray(label);
  expect(done).toEqual(["open", "new", "sign in", "toggle", "preferences", "quit"]);
});

test.each([
  { state: { ...local, ready: true }, line: "Local: on this device", first: "Watching 1 repo" },
  { state: { ...local, ready: false }, line: "Local is not set up on this device", signIn: true },
  {
    state: { ...hosted, auth: { status: "signed-in", user } },
    line: "Signed in as ana@acme.example",
  },
  { state: { ...hosted, auth: { status: "signing-in" } }, line: "Signing in", signIn: true },
  {
    state: { ...hosted, auth: { status: "confirm-account", current: user, next: user } },
    line: "Confirm which account to use",
    signIn: true,
  },
  {
    state: { ...hosted, auth: { status: "signed-out" } },
    line: "Not signed in",
    first: "Signed out",
    signIn: true,
  },
  {
    state: { ...hosted, apiUrl: null, auth: { status: "signed-out" } },
    line: "No Quillmere API configured",
    first: "Signed out",
    signIn: true,
  },
] as const)("the sign-in reads: $line", ({ state, line, ...shows }) => {
  const { icon, labels } = showTray(["running"]);
  icon.follow(state);
  expect(labels().slice(0, 2)).toEqual(["first" in shows ? shows.first : "Watching 1 repo", line]);
  expect(labels().includes("Sign in...")).toBe("signIn" in shows);
});

test.each([
  { watchers: [], first: "No repos configured" },
  { watchers: ["failed"], first: "Watching 0 of 1 repos (1 failed)" },
  { watchers: ["running", "stopped"], first: "Watching 2 repos" },
  { watchers: ["failed"], isPaused: true, first: "Paused" },
] as const)("the capture reads: $first", ({ watchers, first, ...state }) => {
  const { labels } = showTray([...watchers], "isPaused" in state);
  expect(labels()[0]).toBe(first);
});
