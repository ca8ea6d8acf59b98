import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { agentPathKeeper, widenPath } from "@quillmere/computer/login-shell.ts";
import type { DesktopHost } from "@quillmere/desktop-host/host.ts";
import { homeScopedUserData } from "@quillmere/session-runtime/agent-path.ts";

export interface LaunchOptions {
  host: DesktopHost;
  /** The process's own: its `PATH` is widened, for the app and all its children. */
  env: NodeJS.ProcessEnv;
  /** What the system knows of this account, whatever the environment says. */
  account: { homedir: string; shell: string | null };
  /** The folder of the built pages. */
  pages: string;
  /** The address of a development server for the pages. */
  devServer?: string;
  process: ProcessEvents;
  armExitWatchdog: (ms: number) => void;
}

/** What the app hears of its own process. */
interface ProcessEvents {
  on(event: "SIGTERM" | "SIGINT" | "exit", listener: () => void): unknown;
}

export interface Launch extends LaunchOptions {
  mode: LaunchMode;
  /** Settles once `PATH` leads to every agent that is installed by now. */
  findAgentPath: () => Promise<void>;
}

/** What must be settled before anything reads the profile or starts a program. */
export function prepareLaunch(options: LaunchOptions): Launch {
  const { env, account } = options;
  const { system } = options.host;
  const mode = launchMode(env, system.facts.argv, system.facts.packaged);
  const captureProfile = isolateCaptureProfile(
    mode,
    () => mkdtempSync(path.join(tmpdir(), "quillmere-capture-")),
    (folder) => {
      system.profileFolder = folder;
    },
  );
  if (captureProfile === null) {
    system.profileFolder = homeScopedUserData(system.profileFolder, account.homedir, env.HOME);
  } else {
    system.forceTheme(
      forcedTheme(env.QUILLMERE_DESKTOP_THEME) ?? forcedTheme(env.QUILLMERE_DESKTOP_CAPTURE_THEME),
    );
  }
  widenPath(env);
  return { ...options, mode, findAgentPath: agentPathKeeper(env) };
}

/** How this launch runs. It is worked out once, before anything else happens. */
export interface LaunchMode {
  /** Windows come up without taking the focus. */
  background: boolean;
  /** Where a capture run writes its picture. */
  capturePath: string | null;
  /** A link that names the screen to capture. */
  captureRoute: string | null;
  smoke: boolean;
}

export type WindowPresentation = "hidden" | "inactive" | "show";

export function launchMode(
  env: Record<string, string | undefined>,
  argv: readonly string[],
  isPackaged: boolean,
): LaunchMode {
  const smoke = argv.includes("--smoke");
  const capturePath = env.QUILLMERE_DESKTOP_CAPTURE?.trim() || null;
  const asked = env.QUILLMERE_DESKTOP_BACKGROUND?.trim();
  return {
    smoke,
    capturePath,
    captureRoute: (capturePath && env.QUILLMERE_DESKTOP_CAPTURE_ROUTE?.trim()) || null,
    background: smoke || capturePath !== null || asked === "1" || (asked !== "0" && !isPackaged),
  };
}

export function windowPresentation(mode: LaunchMode): WindowPresentation {
  if (mode.smoke || mode.capturePath !== null) return "hidden";
  return mode.background ? "inactive" : "show";
}

/** The theme that a variable forces on a capture run. Any other value leaves the system's. */
function forcedTheme(value: string | undefined): "light" | "dark" | null {
  return value === "light" || value === "dark" ? value : null;
}

/** A capture run gets a fresh profile of its own, so that it never touches the person's. */
function isolateCaptureProfile(
  mode: LaunchMode,
  makeTemporaryFolder: () => string,
  setProfileFolder: (folder: string) => void,
): string | null {
  if (mode.capturePath === null) return null;
  const folder = makeTemporaryFolder();
  setProfileFolder(folder);
  return folder;
}
