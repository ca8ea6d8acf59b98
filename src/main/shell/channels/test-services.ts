import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import type { FakeWindow } from "@quillmere/desktop-host/test-windows.ts";
import { TestComputer } from "../test-computer.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import { trustedRendererUrl } from "./trusted-url.ts";
import { wireShellIpc } from "./wire-shell-ipc.ts";

const absent = (): never => {
  throw new Error("This test has no such service.");
};

/** Services that all fail: a test brings those that it needs. */
export const NO_SERVICES: Omit<
  ShellIpcDeps,
  "env" | "windows" | "system" | "controller" | "isTrustedUrl"
> = {
  takeInitialRoute: absent,
  openWindow: absent,
  setDockBadge: absent,
  telemetry: { status: absent, setOn: absent },
  updates: { get: absent, check: absent, install: absent },
  cli: { status: absent, install: absent, takeNotice: absent },
  moveMachineToHosted: absent,
  declineMachineMove: absent,
  setUpLocal: absent,
  repositories: {
    pick: absent,
    enabled: absent,
    remove: absent,
    share: absent,
    workspaces: absent,
    setWorkspace: absent,
    localWorkspaces: absent,
    hasLocalWorkspace: absent,
    setLocalWorkspace: absent,
    setLocalMembership: absent,
    enable: absent,
  },
  firstRun: { suggest: absent, git: absent, installGit: absent, signIn: absent },
  linear: { status: absent, connect: absent, disconnect: absent },
  issues: { sync: absent },
  sessionInvites: { command: absent },
  teammates: { sessions: absent, open: absent, memories: absent },
  teammatesLive: { live: absent },
  teammateJoin: { open: absent, tail: absent, steer: absent, leave: absent },
  why: { resolve: absent, open: absent, fork: absent, forkSession: absent },
  runtime: {
    thisMachine: absent,
    status: absent,
    setAccepting: absent,
    setUpForMe: absent,
    setUp: absent,
    harnesses: absent,
    askAgain: absent,
    approvals: absent,
    revoke: absent,
    setMode: absent,
  },
  outbox: {
    parked: absent,
    sendAsMe: absent,
    discard: absent,
    refused: absent,
    retryRefused: absent,
    discardRefused: absent,
  },
  team: {
    keys: absent,
    createKey: absent,
    addKey: absent,
    useKey: absent,
    localTeam: {
      view: absent,
      create: absent,
      rename: absent,
      use: absent,
      invite: absent,
      invitations: absent,
      revoke: absent,
      members: absent,
      invited: absent,
      accept: absent,
    },
  },
};

export interface WiredApp {
  host: FakeDesktopHost;
  computer: TestComputer;
  controller: ShellIpcDeps["controller"];
  window: FakeWindow;
}

/** One app window whose channels are wired over the given services. */
export function wiredApp(
  services: Partial<ShellIpcDeps> = {},
  computer: TestComputer = new TestComputer(),
): WiredApp {
  const host = new FakeDesktopHost();
  const { controller } = computer.start();
  wireShellIpc({
    ...NO_SERVICES,
    env: { HOME: "/nowhere" },
    windows: host.windows,
    system: host.system,
    controller,
    isTrustedUrl: (url) => trustedRendererUrl(url, undefined, "/app/renderer/index.html"),
    ...services,
  });
  return { host, computer, controller, window: openWindow(host) };
}

export function openWindow(host: FakeDesktopHost, page = "index.html"): FakeWindow {
  return host.windows.create({
    page,
    query: { window: "1" },
    title: "Quillmere",
    width: 1000,
    height: 700,
    background: "white",
  });
}
