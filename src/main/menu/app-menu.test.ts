import type { MenuItem } from "@quillmere/desktop-host/host.ts";
import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { expect, test } from "vitest";
import type { ShellState } from "../../shared/shell-state.ts";
import { baseState } from "../shell/base-state.ts";
import { accelerator } from "./accelerator.ts";
import { appMenuTemplate, type MenuState } from "./app-menu.ts";
import type { MenuActions } from "./menu-actions.ts";

const ANA = { id: "user_ana", name: "Ana", email: null };
const HARBOR = { orgId: "org_harbor", name: "Harbor" };
const HOSTED = [
  { orgId: "org_own", name: "Own", role: null, signIn: true },
  { orgId: "org_acme", name: "Acme", role: null, signIn: false },
];

const BASE = baseState({
  backend: "hosted",
  facts: {
    forced: undefined,
    localAvailable: true,
    deviceName: null,
    hostedUrl: "https://api.acme.example",
    legacyBoundUrl: null,
    teamName: null,
    localTeam: null,
    localTeams: [],
    localWorkspace: null,
    localPerTeam: false,
    localRepositoryCounts: {},
    hostedWorkspaces: [],
  },
  auth: { status: "signed-in", user: ANA },
  hostedAccount: ANA,
  hostedWorkspace: null,
  teamWebUrl: "",
  webUrl: "",
  generation: 0,
});
const ON_LOCAL = { backend: "local", auth: { status: "not-required" } } as const;

/** Shows the menu; each action that is run is noted with its arguments. */
function showMenu(shell: Partial<ShellState> = {}, state: Partial<MenuState> = {}) {
  const host = new FakeDesktopHost();
  const done: unknown[][] = [];
  const actions = new Proxy({} as MenuActions, {
    get:
      (_, name) =>
      (...args: unknown[]) =>
        done.push([name, ...args]),
  });
  const menu = appMenuTemplate(
    { platform: "linux", accepting: undefined, ...state, shell: { ...BASE, ...shell } },
    actions,
  );
  host.menu.setApplicationMenu(menu);
  const items = (label: string) => menu.find((each) => each.label === label)?.items ?? [];
  return { host, done, items };
}

/** "* Name" is checked, "(Name)" disabled. */
function described(items: MenuItem[]): string[] {
  return items
    .filter(({ kind }) => kind !== "separator")
    .map(({ label, checked, enabled }) => {
      const text = `${checked ? "* " : ""}${label}`;
      return enabled === false ? `(${text})` : text;
    });
}

test.each([
  { combo: "ctrl+shift+tab", key: "Ctrl+Shift+Tab" },
  { combo: "alt+mod+n", key: "Alt+CmdOrCtrl+N" },
  { combo: "mod+,", key: "CmdOrCtrl+," },
  { combo: "mod+enter", key: "CmdOrCtrl+Return" },
  { combo: "esc", key: "esc" },
])("$combo reads $key in a menu", ({ combo, key }) => {
  expect(accelerator(combo)).toBe(key);
});

test("the menu answers four keys itself and leaves the others to the window", () => {
  const { host, done } = showMenu();
  for (const key of ["CmdOrCtrl+,", "CmdOrCtrl+N", "Shift+CmdOrCtrl+N", "Shift+CmdOrCtrl+W"]) {
    expect(host.press(key)).toBe(true);
  }
  expect(done).toEqual([
    ["openRoute", { kind: "settings" }],
    ["openRoute", { kind: "new" }],
    ["newWindow"],
  ]);
  expect(host.performed).toEqual(["close-window"]);
  for (const key of ["CmdOrCtrl+T", "CmdOrCtrl+W", "CmdOrCtrl+K", "Ctrl+Tab", "CmdOrCtrl+J"]) {
    expect(host.press(key)).toBe(false);
  }
  host.click("File", "Close Tab");
  host.click("View", "Wendrel");
  expect(done.slice(3)).toEqual([
    ["command", "close-tab"],
    ["openRoute", { kind: "wendrel" }],
  ]);
});

const WORKSPACE_MENUS: { what: string; shell: Partial<ShellState>; items: string[] }[] = [
  {
    what: "one hosted workspace",
    shell: { workspace: { id: null, name: "Own" } },
    items: ["(* Own)", "Use Local", "* Use Hosted", "Sign Out"],
  },
  {
    what: "several hosted workspaces, signed out",
    shell: { hostedWorkspaces: HOSTED, auth: { status: "signed-out" } },
    items: ["(* Hosted workspace)", "Use Local", "* Own (Cloud)", "Acme (Cloud)", "Sign In..."],
  },
  {
    what: "a chosen hosted workspace, pinned",
    shell: { hostedWorkspaces: HOSTED, hostedWorkspace: HOSTED[1], pinned: "hosted" },
    items: ["(* Hosted workspace)", "(Use Local)", "Own (Cloud)", "* Acme (Cloud)", "Sign Out"],
  },
  {
    what: "Local without teams, hosted not configured",
    shell: { ...ON_LOCAL, available: { local: true, hosted: false } },
    items: ["(* Local)", "* Use Local", "(Use Hosted)"],
  },
  {
    what: "a Local team",
    shell: { ...ON_LOCAL, localPerTeam: true, localTeams: [HARBOR], localWorkspace: HARBOR },
    items: ["(* Local)", "Personal (Local)", "* Harbor (Local)", "Use Hosted", "Team Setup Guide"],
  },
];

test.each(WORKSPACE_MENUS)("the Workspace menu with $what", ({ shell, items: expected }) => {
  const { items } = showMenu(shell);
  expect(described(items("Workspace"))).toEqual(expected);
  const hasBrowser = described(items("File")).includes("Open in Browser");
  expect(hasBrowser).toBe(shell.backend !== "local");
});

test("a workspace is shown by its org id, Personal and the sign-in's own by none", () => {
  const teams = { localPerTeam: true, localTeams: [HARBOR] };
  const { host, done } = showMenu({ ...teams, hostedWorkspaces: HOSTED });
  host.click("Workspace", "Personal (Local)");
  host.click("Workspace", "Harbor (Local)");
  host.click("Workspace", "Own (Cloud)");
  host.click("Workspace", "Acme (Cloud)");
  expect(done).toEqual([
    ["switchLocalWorkspace", null],
    ["switchLocalWorkspace", "org_harbor"],
    ["switchHostedWorkspace", null],
    ["switchHostedWorkspace", "org_acme"],
  ]);
});

test("runs can be paused while this computer takes them", () => {
  const accepting = showMenu({}, { accepting: true });
  accepting.host.click("Workspace", "This Mac: Accepting Runs");
  accepting.host.click("Workspace", "Pause Runs on This Mac");
  const paused = showMenu({}, { accepting: false });
  paused.host.click("Workspace", "This Mac: Accepting Runs");
  expect([...accepting.done, ...paused.done]).toEqual([
    ["setAccepting", false],
    ["setAccepting", false],
    ["setAccepting", true],
  ]);
  expect(described(paused.items("Workspace")).slice(-2)).toEqual([
    "This Mac: Accepting Runs",
    "(Pause Runs on This Mac)",
  ]);
});

test("only a Mac has the items of a Mac", () => {
  const macItems = (platform: string) =>
    ["Quillmere", "Window"].flatMap((label) =>
      showMenu({}, { platform })
        .items(label)
        .filter(({ does }) => does?.startsWith("mac-")),
    );
  expect(macItems("linux")).toEqual([]);
  expect(macItems("darwin")).toHaveLength(5);
});
