/*
 * Drives the app's windows, their navigation and the page capture against a fake desktop host,
 * with no real window. A helper opens an app with its main window and hands out the parts that a
 * test pokes at. The configuration is a real file in a temporary folder that lasts for one test,
 * so two apps opened in the same test share it, as two launches would. Time is faked, and a
 * delayed save or a time limit comes due only when a test moves the clock.
 */
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SavedBounds } from "../../shared/app-config.ts";
import { IPC } from "../../shared/channels.ts";
import { launchMode } from "../launch.ts";
import { ConfigFile } from "../shell/config-file.ts";
import { AppWindows } from "./app-windows.ts";
import { capturePage } from "./capture.ts";
import { Navigation } from "./navigation.ts";

let folder: string;
beforeEach(() => {
  // Has to come before a test opens its app, so that the timers set by the code under test are
  // fake ones.
  vi.useFakeTimers();
  folder = mkdtempSync(join(tmpdir(), "qm-windows-"));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Builds a new reader at each call, so a check sees what was written to the file and not what the
 * app holds in memory.
 */
const readConfig = () => new ConfigFile(`${folder}/config.json`, { warn: () => {} });

function openApp({ env = {}, saved }: { env?: Record<string, string>; saved?: SavedBounds } = {}) {
  const host = new FakeDesktopHost();
  const config = readConfig();
  // Written before the main window opens, because its size and position are taken from the
  // configuration at that moment.
  if (saved) config.write({ ...config.current, window: saved });
  const followed: string[] = [];
  const windows = new AppWindows({
    host,
    mode: launchMode(env, [], true),
    config,
    onDeepLink: (url) => followed.push(url),
    onFocus: () => {},
  });
  const navigation = new Navigation(windows);
  windows.showMain();
  const [main] = host.windows.all();
  if (!main) throw new Error("No window is open.");
  const openSecondary = () => {
    windows.openSecondary();
    // The newest window is the last in the host's list.
    const window = host.windows.all().at(-1);
    if (!window) throw new Error("No window is open.");
    return window;
  };
  return { host, windows, navigation, main, followed, openSecondary };
}

const PLACE = { x: 100, y: 50, width: 900, height: 700 };

test("the main window opens where it was, and says where it stands once it has settled", () => {
  const { main } = openApp({ saved: PLACE });
  main.load();
  expect(main.bounds()).toEqual(PLACE);
  main.place({ x: 110 });
  // One millisecond short of the 500 that a save waits. The second move restarts the wait, so at
  // 998 the file still says 100, and at 999 it says 120.
  vi.advanceTimersByTime(499);
  main.place({ x: 120 });
  vi.advanceTimersByTime(499);
  expect(readConfig().current.window?.x).toBe(100);
  vi.advanceTimersByTime(1);
  expect(readConfig().current.window?.x).toBe(120);
  main.place({ x: 130 });
  // Closing saves 130 at once, without the wait.
  main.close();
  expect(readConfig().current.window).toEqual({ ...PLACE, x: 130 });
  // With the file gone, a timer left over from the last move would show itself by writing it
  // again.
  rmSync(`${folder}/config.json`);
  vi.advanceTimersByTime(60_000);
  expect(existsSync(`${folder}/config.json`)).toBe(false);
});

test("a maximized window comes back maximized, over the place that it goes back to", () => {
  const { main } = openApp({ saved: PLACE });
  main.maximize();
  main.close();
  expect(readConfig().current.window).toEqual({ ...PLACE, maximized: true });
  // Opened without a saved place of its own, so it reads what the first app left in the file.
  const again = openApp();
  expect(again.main.state.maximized).toBe(true);
  expect(again.main.normalBounds()).toEqual(PLACE);
});

test.each(["minimized", "fullScreen"] as const)("a %s window keeps the saved place", (state) => {
  const { main } = openApp({ saved: PLACE });
  // The clock stands still, so the save for this move is still waiting when the window closes. The
  // close drops that timer, and its own save skips a window in this state.
  main.place({ x: 500 });
  main.state[state] = true;
  main.close();
  expect(readConfig().current.window).toEqual(PLACE);
});

test("windows come up as the launch allows", () => {
  const shown = (env: Record<string, string>) => {
    const { host, main } = openApp({ env });
    // Nothing is visible until the page has loaded, whatever the launch mode.
    expect(main.state.visible).toBe(false);
    main.load();
    return [main.state.visible, host.windows.focused() === main];
  };
  expect(shown({})).toEqual([true, true]);
  expect(shown({ QUILLMERE_DESKTOP_BACKGROUND: "1" })).toEqual([true, false]);
  expect(shown({ QUILLMERE_DESKTOP_CAPTURE: "/tmp/a.png" })).toEqual([false, false]);
});

test("a capture run has its own size and saves no place", () => {
  // The saved 900x700 is there to be ignored: a capture run takes 1280x800 and leaves the file as
  // it was.
  const { main } = openApp({ env: { QUILLMERE_DESKTOP_CAPTURE: "/tmp/a.png" }, saved: PLACE });
  expect(main.bounds()).toMatchObject({ width: 1280, height: 800 });
  main.place({ x: 5 });
  main.close();
  expect(readConfig().current.window).toEqual(PLACE);
});

test("a page never leaves the app: web links open in the browser, the app's own are followed", () => {
  const { host, main, followed } = openApp();
  // The upper case checks that the scheme is matched without regard to case.
  main.followLink("HTTPS://acme.example/a");
  main.followLink("https://acme.example/b", "new-window");
  main.followLink("quillmere://inbox");
  // The app's own address counts only as a navigation, so asking for a new window with it does
  // nothing, and neither does the file address below.
  main.followLink("quillmere://inbox", "new-window");
  main.followLink("file:///etc/passwd");
  expect(host.system.opened).toEqual(["HTTPS://acme.example/a", "https://acme.example/b"]);
  expect(followed).toEqual(["quillmere://inbox"]);
});

test("a window follows the theme, and is told when it fills the screen", () => {
  const { host, main, openSecondary } = openApp();
  const second = openSecondary();
  expect(main.background).toBe("#f5f6f7");
  host.system.changeTheme("dark");
  expect([main.background, second.background]).toEqual(["#1b1c1f", "#1b1c1f"]);
  main.setFullScreen(true);
  main.setFullScreen(false);
  expect(main.sent.map(({ args }) => args)).toEqual([[true], [false]]);
  // Full screen is reported to the window that changed, not to the others.
  expect(second.sent).toEqual([]);
});

const INBOX = { kind: "inbox" } as const;

test("a route opens in the window in front, a command reaches it too", () => {
  const { main, navigation, openSecondary } = openApp();
  main.load();
  const second = openSecondary();
  second.load();
  navigation.openRoute(INBOX);
  navigation.sendCommand("new-tab");
  expect(second.sent).toEqual([
    { channel: IPC.navigate, args: [INBOX] },
    { channel: IPC.command, args: ["new-tab"] },
  ]);
  expect(main.sent).toEqual([]);
});

test("a route for a main window that still starts waits for its question", () => {
  const { main, navigation } = openApp();
  navigation.openRoute(INBOX);
  // Taking the route stands for the page's question at its start. It empties the slot, so the load
  // that follows finds nothing left to send.
  expect(navigation.takeInitialRoute()).toEqual(INBOX);
  main.load();
  expect(main.sent).toEqual([]);
  expect(navigation.takeInitialRoute()).toBeNull();
});

test.each([
  { what: "has loaded", end: "load" },
  { what: "was closed", end: "close" },
] as const)("a route for a second window that still loads opens once it $what", ({ end }) => {
  const { main, navigation, openSecondary } = openApp();
  main.load();
  navigation.takeInitialRoute();
  const second = openSecondary();
  // Shown before its page has loaded, so that the route meets a window in front that cannot take
  // it yet.
  second.show();
  navigation.openRoute(INBOX);
  second[end]();
  // Both windows are counted together: after a load the second one gets the route, after a close
  // the main one does, and in both cases it arrives once.
  const sent = [...main.sent, ...second.sent];
  expect(sent).toEqual([{ channel: IPC.navigate, args: [INBOX] }]);
  expect(navigation.takeInitialRoute()).toBeNull();
});

test("a route brings the main window back that was closed", () => {
  const { host, main, navigation } = openApp();
  main.load();
  main.close();
  navigation.openRoute(INBOX);
  expect(host.windows.all()).toHaveLength(1);
  // The new window has not loaded, so the route waits for its question.
  expect(navigation.takeInitialRoute()).toEqual(INBOX);
});

test("a picture of a page that never loads is given up", async () => {
  const { main } = openApp({ env: { QUILLMERE_DESKTOP_CAPTURE: "window.png" } });
  // The expectation is attached before the clock moves, so the rejection has a handler by the time
  // it comes. The page never loads, which leaves the 60-second limit as the only way out.
  const picture = expect(capturePage(main, `${folder}/window.png`)).rejects.toThrow("in time");
  vi.advanceTimersByTime(60_000);
  await picture;
});
