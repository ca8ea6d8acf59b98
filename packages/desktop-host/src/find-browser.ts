import { accessSync, constants, statSync } from "node:fs";
import path from "node:path";

/**
 * Installed programs of the Chromium family, best first. On Linux these are the programs
 * themselves: the commands in `PATH` are scripts that start them, some 70 ms later and with a
 * process id of their own.
 */
const LINUX = [
  "/usr/lib/chromium/chromium",
  "/usr/lib64/chromium-browser/chromium-browser",
  "/usr/lib/chromium-browser/chromium-browser",
  "/opt/google/chrome/chrome",
  "/opt/microsoft/msedge/msedge",
  "/opt/brave.com/brave/brave",
];
const LINUX_COMMANDS = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge-stable",
  "microsoft-edge",
  "brave-browser",
];
const DARWIN = ["Chromium", "Google Chrome", "Microsoft Edge", "Brave Browser"].map(
  (name) => `Applications/${name}.app/Contents/MacOS/${name}`,
);
const WINDOWS = [
  "Chromium\\Application\\chrome.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
  "BraveSoftware\\Brave-Browser\\Application\\brave.exe",
];

/** The browser that shows the app's windows; `QUILLMERE_BROWSER` goes before all others. */
export function findBrowser(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string | undefined {
  const chosen = env.QUILLMERE_BROWSER?.trim();
  if (chosen) return isProgram(chosen) ? chosen : undefined;
  return candidates(env, platform).find(isProgram);
}

function candidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === "darwin") {
    return ["/", env.HOME ?? "/"].flatMap((root) => DARWIN.map((app) => path.join(root, app)));
  }
  if (platform === "win32") {
    const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA];
    return roots.flatMap((root) => (root ? WINDOWS.map((app) => path.join(root, app)) : []));
  }
  const folders = (env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute);
  return [
    ...LINUX,
    ...LINUX_COMMANDS.flatMap((name) => folders.map((folder) => path.join(folder, name))),
  ];
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
