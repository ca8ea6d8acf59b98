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

/**
 * The browser that shows the app's windows. `QUILLMERE_BROWSER` goes before all others: the path of
 * a program, or the name of a command.
 */
export function findBrowser(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string | undefined {
  const name = chosenBrowser(env);
  if (!name) return candidates(env, platform).find(isProgram);
  // There the ending makes a file a program, and commands are named without it.
  const chosen = platform === "win32" && !/\.exe$/i.test(name) ? `${name}.exe` : name;
  return [chosen, ...(chosen === path.basename(chosen) ? inPath(chosen, env) : [])].find(isProgram);
}

/** What to tell a person for whom `findBrowser` finds nothing. */
export function missingBrowser(env: NodeJS.ProcessEnv): string {
  const chosen = chosenBrowser(env);
  return chosen
    ? `QUILLMERE_BROWSER names no program: ${chosen}.`
    : "Quillmere needs a Chromium-family browser to show its windows: install Chromium, or name one in QUILLMERE_BROWSER.";
}

export function tooOldBrowser(executable: string, version: number, least: number): string {
  return `Quillmere needs version ${least} of its browser or a newer one, and ${executable} is version ${version}: update it, or name another one in QUILLMERE_BROWSER.`;
}

/** The Snap Store keeps its programs out of hidden folders, and the app's profile lies in one. */
export function shutOutBrowser(executable: string): string {
  return `${executable} can't write to Quillmere's folder, as no browser from the Snap Store can: install one from elsewhere, such as Google Chrome, or name it in QUILLMERE_BROWSER.`;
}

export function chosenBrowser(env: NodeJS.ProcessEnv): string | undefined {
  return env.QUILLMERE_BROWSER?.trim() || undefined;
}

function candidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === "darwin") {
    return ["/", env.HOME ?? "/"].flatMap((root) => DARWIN.map((app) => path.join(root, app)));
  }
  if (platform === "win32") {
    const roots = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA];
    return roots.flatMap((root) => (root ? WINDOWS.map((app) => path.join(root, app)) : []));
  }
  return [...LINUX, ...LINUX_COMMANDS.flatMap((name) => inPath(name, env))];
}

function inPath(name: string, env: NodeJS.ProcessEnv): string[] {
  const folders = (env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute);
  return folders.map((folder) => path.join(folder, name));
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
