import type { EnablePlan } from "@quillmere/schema/bridge/repositories.ts";
import type { TeammateJoin } from "@quillmere/schema/bridge/teammates.ts";
import { expect, test } from "vitest";
import type { EnableResult } from "../../../shared/bridge.ts";
import { type Channel, IPC } from "../../../shared/channels.ts";
import { settled, TestComputer } from "../test-computer.ts";
import { NO_SERVICES, openWindow, wiredApp } from "./test-services.ts";
import { trustedRendererUrl } from "./trusted-url.ts";

const ONE_WAY: Channel[] = [
  IPC.shellState,
  IPC.shellLocalSetupLine,
  IPC.apiStreamStart,
  IPC.apiStreamFrame,
  IPC.apiStreamCancel,
  IPC.navigate,
  IPC.command,
  IPC.updatesStatus,
  IPC.localEnableLine,
  IPC.localEnableProgress,
  IPC.windowFullScreen,
];

test("every request channel answers the app's main page only", async () => {
  const { window, host } = wiredApp();
  const channels = Object.values(IPC).filter((channel) => !ONE_WAY.includes(channel));
  const preferences = openWindow(host, "preferences.html");
  for (const channel of channels) {
    const refusal = /Refused: not the Quillmere window\.$/;
    await expect(preferences.request(channel), channel).rejects.toThrow(refusal);
    await expect(window.requestAs("", channel), channel).rejects.toThrow(refusal);
  }
  expect(await window.request(IPC.shellGet)).toMatchObject({ backend: "hosted" });
});

const PAGE = "/opt/My app/renderer/index.html";

test.each([
  { url: "file:///opt/My%20app/renderer/index.html?window=2&route=x#y", isOurs: true },
  { url: "file:///opt/My%20app/renderer/preferences.html", isOurs: false },
  { url: "file:///tmp/opt/My%20app/renderer/index.html", isOurs: false },
  { url: "file://server/opt/My%20app/renderer/index.html", isOurs: false },
  { url: "https://evil.example/opt/My%20app/renderer/index.html", isOurs: false },
  { url: "file:///%E0%A4%A", isOurs: false },
  { url: "", isOurs: false },
  {
    url: "file:///C:/app/renderer/index.html",
    file: "C:\\app\\renderer\\index.html",
    isOurs: true,
  },
  {
    url: "http://localhost:5173/index.html?window=2",
    server: "http://localhost:5173",
    isOurs: true,
  },
  { url: "http://localhost:5174/index.html", server: "http://localhost:5173", isOurs: false },
  { url: "http://localhost:5173/preferences.html", server: "http://localhost:5173", isOurs: false },
  {
    url: "file:///opt/My%20app/renderer/index.html",
    server: "http://localhost:5173",
    isOurs: false,
  },
])("$url is the app's own page: $isOurs", ({ url, server, file = PAGE, isOurs }) => {
  expect(trustedRendererUrl(url, server, file)).toBe(isOurs);
});

test.each<{ channel: Channel; args: unknown[]; refusal: string }>([
  { channel: IPC.shellSwitch, args: ["Local"], refusal: "Unknown backend." },
  { channel: IPC.shellSwitchLocalWorkspace, args: [7], refusal: "Name a Local workspace." },
  { channel: IPC.shellSwitchHostedWorkspace, args: [], refusal: "Name a hosted workspace." },
  {
    channel: IPC.shellConfirmAccount,
    args: ["true"],
    refusal: "Say whether to keep the new account.",
  },
  { channel: IPC.shellSetTabs, args: [[]], refusal: "Refused: not a tab set." },
  {
    channel: IPC.shellOpenWindow,
    args: ["https://evil.example"],
    refusal: "Refused: not a place to open.",
  },
  {
    channel: IPC.openExternal,
    args: ["file:///etc/passwd"],
    refusal: "Only web and mail links open outside the app.",
  },
  {
    channel: IPC.runtimeSetAccepting,
    args: ["yes"],
    refusal: "Say whether this machine takes runs.",
  },
  {
    channel: IPC.runtimeRevoke,
    args: [{ repository: "a/b" }],
    refusal: "Name the repository and agent to revoke.",
  },
  {
    channel: IPC.runtimeSetMode,
    args: [{ repository: "a/b", harness: "codex" }],
    refusal: "Name the repository, agent and mode.",
  },
  { channel: IPC.outboxSendAsMe, args: ["a".repeat(201)], refusal: "Name the account." },
  { channel: IPC.outboxDiscard, args: [""], refusal: "Name the account." },
  { channel: IPC.attachmentStore, args: [], refusal: "That file has no name." },
])("$channel refuses $args", async ({ channel, args, refusal }) => {
  await expect(wiredApp().window.request(channel, ...args)).rejects.toThrow(refusal);
});

test("the system's browser opens the web app, web links and mail links", async () => {
  const { window, host } = wiredApp();
  await window.request(IPC.shellOpenInBrowser, "/settings");
  await window.request(IPC.shellOpenInBrowser, { path: "/settings" });
  await window.request(IPC.shellOpenInBrowser, "//evil.example");
  await window.request(IPC.openExternal, "HTTPS://docs.example/a");
  expect(host.system.opened).toEqual([
    "https://hosted.acme.example/settings",
    "https://hosted.acme.example",
    "https://hosted.acme.example",
    "HTTPS://docs.example/a",
  ]);
});

test("a link opens a window at its place, and only the asking window tells its own size", async () => {
  const routes: unknown[] = [];
  const { window, host } = wiredApp({ openWindow: (route) => routes.push(route) });
  await window.request(IPC.shellOpenWindow, "quillmere://issue/i1");
  expect(routes).toEqual([{ kind: "issue", id: "i1" }]);
  openWindow(host).setFullScreen(true);
  expect(await window.request(IPC.windowFullScreenGet)).toBe(false);
  window.setFullScreen(true);
  expect(await window.request(IPC.windowFullScreenGet)).toBe(true);
});

test("only the fields of an approval that were checked reach the machine", async () => {
  const given: unknown[] = [];
  const revoke = async (approval: unknown) => {
    given.push(approval);
    return [];
  };
  const { window } = wiredApp({ runtime: { ...NO_SERVICES.runtime, revoke } });
  await window.request(IPC.runtimeRevoke, { repository: "a/b", harness: "codex", mode: "all" });
  expect(given).toEqual([{ repository: "a/b", harness: "codex" }]);
});

test("an action's failure is its answer, also when its service breaks", async () => {
  const { window } = wiredApp();
  expect(await window.request(IPC.localHarnessSignIn, 7)).toEqual({
    ok: false,
    message: "This version of the app cannot sign in to agents.",
  });
  const message = "This test has no such service.";
  expect(await window.request(IPC.teamUseKey, "/a", "k")).toEqual({ ok: false, message });
  const plan = { repositories: [] };
  const broken = { ok: false, message, enabled: [] };
  expect(await window.request(IPC.localEnableRepositories, plan)).toEqual(broken);
});

test("a page never reads what the engine says of a fault", async () => {
  const revoke = () => Promise.reject(new TypeError("x is undefined"));
  const { window } = wiredApp({ runtime: { ...NO_SERVICES.runtime, revoke } });
  const asked = window.request(IPC.runtimeRevoke, { repository: "a/b", harness: "codex" });
  await expect(asked).rejects.toThrow(/: Error: Quillmere could not do that\. /);
});

test("Local is set up once for two requests, and then shown", async () => {
  const computer = new TestComputer();
  let runs = 0;
  let finish = () => {};
  const { window, host, controller } = wiredApp(
    {
      setUpLocal: async (onLine, { move }) => {
        runs += 1;
        onLine(`move: ${move}`);
        await new Promise<void>((resolve) => {
          finish = resolve;
        });
        onLine("done");
        computer.facts.localAvailable = true;
        return { ok: true };
      },
    },
    computer,
  );
  const second = openWindow(host);
  const answers = [
    window.request(IPC.shellSetUpLocal, { move: true }),
    second.request(IPC.shellSetUpLocal),
  ];
  window.close();
  finish();
  expect(await Promise.all(answers)).toEqual([{ ok: true }, { ok: true }]);
  expect(runs).toBe(1);
  expect(window.sent).toEqual([{ channel: IPC.shellLocalSetupLine, args: ["move: true"] }]);
  expect(second.sent).toEqual([]);
  expect(controller.getState().backend).toBe("local");
});

test("an app that is pinned to hosted sets up nothing", async () => {
  const computer = new TestComputer();
  computer.facts.forced = "hosted";
  const { window } = wiredApp({}, computer);
  expect(await window.request(IPC.shellSetUpLocal)).toEqual({
    ok: false,
    message: "This app was started with QUILLMERE_BACKEND=hosted, so it stays on the cloud.",
  });
});

test("after this computer moved to hosted, the window follows and the question is settled", async () => {
  const computer = new TestComputer();
  computer.facts.localAvailable = true;
  let isSettled = false;
  const { window, controller } = wiredApp(
    {
      moveMachineToHosted: async () => ({ ok: true }),
      declineMachineMove: () => {
        isSettled = true;
      },
    },
    computer,
  );
  expect(await window.request(IPC.shellMoveMachine)).toEqual({ ok: true });
  expect({ isSettled, backend: controller.getState().backend }).toEqual({
    isSettled: true,
    backend: "hosted",
  });
});

test("two different plans both run, one after the other; the same plan runs once", async () => {
  const ran: EnablePlan[] = [];
  const finish: (() => void)[] = [];
  const enable = (plan: EnablePlan) => {
    ran.push(plan);
    const enabled = plan.repositories.map(({ path }) => path);
    return new Promise<EnableResult>((resolve) => {
      finish.push(() => resolve({ ok: true, enabled }));
    });
  };
  const { window } = wiredApp({ repositories: { ...NO_SERVICES.repositories, enable } });
  const ask = (path: string) =>
    window.request(IPC.localEnableRepositories, { repositories: [{ path }] });
  const answers = [ask("/a"), ask("/b"), ask("/a")];
  await settled();
  expect(ran).toHaveLength(1);
  finish[0]?.();
  await settled();
  finish[1]?.();
  expect(await Promise.all(answers)).toEqual([
    { ok: true, enabled: ["/a"] },
    { ok: true, enabled: ["/b"] },
    { ok: true, enabled: ["/a"] },
  ]);
  expect(ran).toHaveLength(2);
});

test.each([
  { why: "a relative path", plan: { repositories: [{ path: "a" }] } },
  { why: "21 repositories", plan: { repositories: Array(21).fill({ path: "/a" }) } },
  { why: "no plan", plan: undefined },
])("a plan with $why is refused whole", async ({ plan }) => {
  expect(await wiredApp().window.request(IPC.localEnableRepositories, plan)).toEqual({
    ok: false,
    message: "That list of repositories could not be read.",
    enabled: [],
  });
});

test("the team in view gets the repositories that save nowhere yet", async () => {
  const computer = new TestComputer();
  const team = { orgId: "org_team", name: "Team" };
  Object.assign(computer.facts, { localAvailable: true, localPerTeam: true, localTeams: [team] });
  const workspaces: unknown[] = [];
  const { window, controller } = wiredApp(
    {
      repositories: {
        ...NO_SERVICES.repositories,
        hasLocalWorkspace: (path) => {
          if (path === "/unreadable") throw new Error("Fix that file.");
          return path === "/saved";
        },
        enable: async ({ repositories }) => {
          workspaces.push(...repositories.map(({ workspace }) => workspace));
          return { ok: true, enabled: [] };
        },
      },
    },
    computer,
  );
  controller.switchLocalWorkspace(team.orgId);
  const repositories = [
    { path: "/new" },
    { path: "/saved" },
    { path: "/unreadable" },
    { path: "/mine", workspace: "personal" },
  ];
  await window.request(IPC.localEnableRepositories, { repositories });
  await window.request(IPC.localEnableRepositories, {
    repositories: [{ path: "/new" }],
    backend: "hosted",
  });
  expect(workspaces).toEqual(["org_team", undefined, undefined, "personal", undefined]);
});

test("a page that goes leaves the teammates' sessions that it had joined", async () => {
  const left: unknown[] = [];
  let arrive = (_join: TeammateJoin) => {};
  const join = (handle: string): TeammateJoin => ({
    handle,
    sessionId: "s",
    name: "Ben",
    title: null,
    canSteer: false,
    me: null,
    people: {},
  });
  const { window, host } = wiredApp({
    teammateJoin: {
      ...NO_SERVICES.teammateJoin,
      open: (sessionId) =>
        sessionId === "slow"
          ? new Promise((resolve) => {
              arrive = resolve;
            })
          : join(String(sessionId)),
      leave: (handle) => {
        left.push(handle);
      },
    },
  });
  const other = openWindow(host);
  const open = (id: string) => window.request(IPC.teammatesLiveOpen, id, "u", "Ben", null);
  await open("a");
  await open("b");
  await other.request(IPC.teammatesLiveOpen, "c", "u", "Ben", null);
  await window.request(IPC.teammatesLiveLeave, "a");
  const slow = open("slow");
  window.load();
  expect(left).toEqual(["a", "b"]);
  arrive(join("late"));
  await slow;
  expect(left).toEqual(["a", "b", "late"]);
  await open("d");
  window.close();
  expect(left).toEqual(["a", "b", "late", "d"]);
});
