import { execFile } from "node:child_process";
import { existsSync, readFileSync, rmdirSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { type Environment, homeFolder, quillmereFolder } from "@quillmere/computer/environment.ts";
import { replaceFile } from "@quillmere/computer/files/atomic-replace.ts";
import { realPath } from "@quillmere/computer/files/path-within.ts";
import type { ToolCommand } from "@quillmere/daemon/ensure-daemon.ts";
import { DAEMON_COMMAND } from "@quillmere/daemon/running-copy.ts";

const WINDOWS_RUN_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run";
const WINDOWS_VALUE = "QuillmereLocal";

/** What desktops write into an entry that the person does not want at the start any more. */
const SWITCHED_OFF = /^(?:Hidden=true|X-GNOME-Autostart-enabled=false)$/m;

/** Lets the daemon start with the person's session. */
export async function addLoginItem(
  env: Environment,
  { program, args }: ToolCommand,
  platform: NodeJS.Platform,
  registry = reg,
): Promise<void> {
  const words = [program, ...args, DAEMON_COMMAND];
  if (!startsAtLogin(env, platform)) return;
  const path = itemPath(env, platform);
  const text = itemText(words, platform);
  const known = existsSync(path) ? readFileSync(path, "utf8") : "";
  if (known === text || SWITCHED_OFF.test(known)) return;
  if (platform === "win32") {
    const line = `wscript.exe //B //E:JScript "${path}"`;
    await registry("add", WINDOWS_RUN_KEY, "/v", WINDOWS_VALUE, "/t", "REG_SZ", "/d", line, "/f");
  }
  replaceFile(path, text);
}

export async function removeLoginItem(
  env: Environment,
  platform: NodeJS.Platform,
  registry = reg,
): Promise<void> {
  if (!startsAtLogin(env, platform)) return;
  const path = itemPath(env, platform);
  rmSync(path, { force: true });
  if (platform === "linux") removeEmpty(dirname(path));
  if (platform !== "win32") return;
  // Status 1 says that it was not there.
  await registry("delete", WINDOWS_RUN_KEY, "/v", WINDOWS_VALUE, "/f").catch(() => undefined);
}

function removeEmpty(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    // Other entries are in it, or it is a link of the person's.
  }
}

/**
 * The registry belongs to the account, which starts what it names in its own home folder. Whoever has
 * another `HOME`, such as a test, changes nothing there.
 */
function startsAtLogin(env: Environment, platform: NodeJS.Platform): boolean {
  return platform !== "win32" || realPath(homeFolder(env)) === realPath(homedir());
}

function itemPath(env: Environment, platform: NodeJS.Platform): string {
  if (platform === "win32") return join(quillmereFolder(env), "start-hidden.js");
  return join(
    homeFolder(env),
    platform === "darwin"
      ? "Library/LaunchAgents/com.quillmere.local.plist"
      : ".config/autostart/quillmere-local.desktop",
  );
}

function itemText(words: string[], platform: NodeJS.Platform): string {
  if (platform === "win32") return hiddenStart(words);
  return platform === "darwin" ? launchAgent(words) : desktopEntry(words);
}

/**
 * Runs the command without a console window, which would end capture when somebody closes it. The
 * words are escaped: Windows reads such a script in an encoding of its own.
 */
function hiddenStart([program = "", ...words]: string[]): string {
  const line = words.map((word) => `"${word}"`).join(" ");
  const [file, parameters] = [program, line].map(
    (text) => `decodeURIComponent("${encodeURIComponent(text)}")`,
  );
  return `new ActiveXObject("Shell.Application").ShellExecute(${file}, ${parameters}, "", "open", 0);\n`;
}

function desktopEntry(words: string[]): string {
  // Two rounds: first the quotes of a command line, then those of the file's texts.
  const quoted = words.map((word) => `"${word.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`);
  return `[Desktop Entry]
Type=Application
Name=Quillmere Local
Comment=Saves the sessions of coding agents on this computer
Exec=${quoted.join(" ").replaceAll("\\", "\\\\")}
NoDisplay=true
X-GNOME-Autostart-enabled=true
`;
}

function launchAgent(words: string[]): string {
  const escaped = words.map((word) =>
    word.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;"),
  );
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
  <key>Label</key><string>com.quillmere.local</string>
  <key>ProgramArguments</key>
  <array>
${escaped.map((word) => `    <string>${word}</string>`).join("\n")}
  </array>
  <key>RunAtLoad</key><true/>
</dict>
</plist>
`;
}

async function reg(...args: string[]): Promise<void> {
  await promisify(execFile)("reg.exe", args, { timeout: 10_000, windowsHide: true });
}
