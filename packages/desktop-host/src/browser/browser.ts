import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { shutOutBrowser, tooOldBrowser } from "../find-browser.ts";
import { notWritable } from "../profile-folder.ts";
import { askForWindow } from "./ask-for-window.ts";
import { COMPANION_FOLDER } from "./companion.ts";
import { DevTools } from "./devtools.ts";

export interface BrowserOptions {
  executable: string;
  /** The browser's own profile: local storage lives there. */
  profile: string;
  /** Groups the windows with the desktop entry: "Quillmere". */
  name: string;
  /** Links of these schemes never open a browser dialog. */
  ownSchemes: string[];
  /** No window ever reaches a screen. */
  unseen: boolean;
  /** Left out: the browser chooses. */
  screen?: "x11" | "wayland" | undefined;
  /** The browser loads the companion while it starts. Else that waits until somebody needs it. */
  loadsCompanion: boolean;
  env: NodeJS.ProcessEnv;
  isRoot: boolean;
}

export interface Browser {
  readonly pid: number;
  readonly devtools: DevTools;
  /** Opens one without tabs. Rejects when the browser takes no such request. */
  openWindow(url: string): Promise<void>;
  /** The number by which the companion knows the window of a page. */
  windowOf(targetId: string): Promise<number>;
  /** The process's status, once it has ended for whatever reason; null when something killed it. */
  readonly ended: Promise<number | null>;
}

/** Another browser holds the profile. */
class ProfileInUse extends Error {}

const UNUSED_FEATURES = [
  "EnableHangWatcher", // wakes every process for reports that nobody gets
  "SpareRendererForSitePerProcess", // keeps a process in reserve
  // Beside each window with an address field they hold two pages for what is typed there.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
];

/**
 * Pages need no network, and the browser's own talk to its maker ends here: it finds this computer, and
 * where the dictionaries for its spelling come from.
 */
const KNOWN_HOSTS = [
  "MAP * ~NOTFOUND",
  ...["localhost", "127.0.0.1", "[::1]", "*.gvt1.com"].map((host) => `EXCLUDE ${host}`),
].join(", ");

/** The first that surely tells of the screens. The bridge needs 140, for bytes. */
const LEAST_VERSION = 142;
/** How it ends when the other one does not answer. If that one does, it ends well. */
const PROFILE_IN_USE = 21;
const LONGEST_ENDING_MS = 5000;
const LONGEST_START_MS = 30_000;

/**
 * Starts the browser without a window. It ends by itself, with its storage saved, when this
 * process ends or closes the pipe: never kill it.
 */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  prepareProfile(options);
  const giveUpAt = performance.now() + LONGEST_ENDING_MS;
  for (;;) {
    try {
      return await launch(options);
    } catch (error) {
      // After a kill the last run's browser needs about a second to save and end.
      if (!(error instanceof ProfileInUse) || performance.now() > giveUpAt) throw error;
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }
}

async function launch(options: BrowserOptions): Promise<Browser> {
  const child = spawn(options.executable, flags(options), {
    // A process group of its own: Ctrl+C in a terminal would else end it before the app.
    detached: true,
    env: browserEnvironment(options),
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  const firstWords = collectFirstWords(child);
  const [, , , toBrowser, fromBrowser] = child.stdio;
  if (!toBrowser || !("write" in toBrowser) || !fromBrowser || !("read" in fromBrowser)) {
    throw new Error("The browser could not be started.");
  }
  const devtools = new DevTools(toBrowser, fromBrowser);
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once("exit", resolve);
    child.once("error", reject);
  });
  // A browser of another family runs but says nothing, and does not end with this process.
  const giveUp = () => child.kill();
  const patience = setTimeout(giveUp, LONGEST_START_MS);
  process.once("exit", giveUp);
  const failed = ended.then((status) => {
    const words = firstWords();
    if (words.includes("SingletonLock: Permission denied"))
      throw new Error(shutOutBrowser(options.executable));
    if (status === 0 || status === PROFILE_IN_USE)
      throw new ProfileInUse(`Another program uses ${options.profile}.`);
    throw new Error(`${options.executable} did not start as a browser. ${inShort(words)}`.trim());
  });
  try {
    const answered = devtools.browser.send("Browser.getVersion").catch(() => failed);
    const { product } = await Promise.race([answered, failed]);
    const version = Number(/\/(\d+)/.exec(product)?.[1]);
    if (version < LEAST_VERSION) {
      devtools.browser.send("Browser.close").catch(() => {});
      throw new Error(tooOldBrowser(options.executable, version, LEAST_VERSION));
    }
  } finally {
    clearTimeout(patience);
    process.off("exit", giveUp);
  }
  return {
    pid: child.pid ?? 0,
    devtools,
    openWindow: (url) => askForWindow(options.profile, url),
    async windowOf(targetId) {
      return (await devtools.browser.send("Browser.getWindowForTarget", { targetId })).windowId;
    },
    ended,
  };
}

function flags({
  profile,
  name,
  unseen,
  screen,
  loadsCompanion,
  isRoot,
}: BrowserOptions): string[] {
  return [
    "--remote-debugging-pipe",
    `--user-data-dir=${profile}`,
    // One that opened the first window itself would show it empty while this process is held up, and
    // would end with its last window.
    "--no-startup-window",
    ...(loadsCompanion ? [`--load-extension=${COMPANION_FOLDER}`] : []),
    "--enable-unsafe-extension-debugging", // the pipe may load it too
    // Hidden windows keep their timers and paint.
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--disable-background-timer-throttling",
    "--no-first-run",
    "--no-default-browser-check",
    // Else the keyring of Linux or macOS may ask for a password.
    "--password-store=basic",
    "--use-mock-keychain",
    "--disable-sync",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-domain-reliability",
    "--no-pings",
    `--host-resolver-rules=${KNOWN_HOSTS}`,
    "--disable-crashpad-for-testing", // no processes that wait for crashes: nobody reads their reports
    "--enable-features=NetworkServiceInProcess2", // no process for a network that no page reaches
    `--disable-features=${UNUSED_FEATURES.join(",")}`,
    // A page gets each message as a small script of its own, and would keep many megabytes of them.
    "--js-flags=--no-compilation-cache",
    "--webrtc-ip-handling-policy=disable_non_proxied_udp", // for frames that the bridge misses
    `--class=${name}`,
    ...(unseen ? ["--headless=new", "--screen-info={1600x1000}"] : []),
    ...(screen ? [`--ozone-platform=${screen}`] : []),
    // The sandbox refuses to run as root; the second flag hides the warning about that.
    ...(isRoot ? ["--no-sandbox", "--test-type"] : []),
  ];
}

function browserEnvironment({ env }: BrowserOptions): NodeJS.ProcessEnv {
  const userBus = path.join(env.XDG_RUNTIME_DIR || "/nonexistent", "bus");
  const bus = existsSync(userBus) ? `unix:path=${userBus}` : "disabled:";
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || "";
  return {
    ...env,
    // In any other locale the browser finds no folder with letters beyond ASCII in its name.
    ...(/utf-?8/i.test(locale) ? {} : { LC_ALL: "C.UTF-8" }),
    // With a display but no address the browser would start a bus that stays behind.
    DBUS_SESSION_BUS_ADDRESS: env.DBUS_SESSION_BUS_ADDRESS || bus,
  };
}

/** The preferences count only before the profile's first start. */
function prepareProfile({ profile, ownSchemes }: BrowserOptions): void {
  const file = path.join(profile, "Default", "Preferences");
  try {
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    if (existsSync(file)) return;
    writeFileSync(file, JSON.stringify(firstPreferences(ownSchemes)), { mode: 0o600 });
  } catch (error) {
    throw notWritable(profile, error);
  }
}

function firstPreferences(ownSchemes: string[]): object {
  return {
    protocol_handler: {
      excluded_schemes: Object.fromEntries(ownSchemes.map((scheme) => [scheme, true])),
    },
    credentials_enable_service: false,
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  };
}

function collectFirstWords(child: ChildProcess): () => string {
  let words = "";
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    if (words.length < 4000) words += text;
  });
  return () => words;
}

/** Without the process and the place in the browser's code that begin each line. */
function inShort(words: string): string {
  // Without a bus it complains, and goes on.
  const lines = words.split("\n").filter((line) => line !== "" && !line.includes("dbus"));
  return lines
    .slice(0, 2)
    .map((line) => line.replace(/^\[[^\]]*\] ?/, ""))
    .join(" ");
}
