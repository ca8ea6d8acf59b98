import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { agentPathKeeper } from "@quillmere/api-client/login-shell.ts";
import type { DesktopHost } from "@quillmere/desktop-host/host.ts";
import { homeScopedUserData } from "@quillmere/session-runtime/agent-path.ts";
import { forcedTheme, isolateCaptureProfile, type LaunchMode, launchMode } from "./launch-mode.ts";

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
  const isolated = isolateCaptureProfile(
    mode,
    () => mkdtempSync(path.join(tmpdir(), "quillmere-capture-")),
    (folder) => {
      system.profileFolder = folder;
    },
  );
  if (isolated === null) {
    system.profileFolder = homeScopedUserData(system.profileFolder, account.homedir, env.HOME);
  } else {
    system.forceTheme(
      forcedTheme(env.QUILLMERE_DESKTOP_THEME) ?? forcedTheme(env.QUILLMERE_DESKTOP_CAPTURE_THEME),
    );
  }
  const findAgentPath = agentPathKeeper(env);
  void findAgentPath();
  return { ...options, mode, findAgentPath };
}
