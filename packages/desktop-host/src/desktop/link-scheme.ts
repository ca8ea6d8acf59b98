import { execFile } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";

export interface LinkSchemeOptions {
  /** "Quillmere" */
  name: string;
  /** "quillmere" */
  scheme: string;
  /** The program and its arguments; the link comes after them. */
  command: string[];
  /** PNG */
  icon: Uint8Array;
  env: NodeJS.ProcessEnv;
  home: string;
  /** The app's own, for what macOS and Windows need of it. */
  folder: string;
}

const run = promisify(execFile);
const LONGEST_RUN_MS = 10_000;

/**
 * Tells the desktop of this account that links of the scheme open the app. Once told,
 * it is not asked again: that takes a dozen processes, and the person may have chosen otherwise.
 */
export async function claimLinkScheme(options: LinkSchemeOptions): Promise<void> {
  const { scheme, env, home } = options;
  const dataHome = env.XDG_DATA_HOME || path.join(home, ".local", "share");
  const applications = path.join(dataHome, "applications");
  const icon = path.join(dataHome, "icons", `${scheme}.png`);
  const file = path.join(applications, `${scheme}.desktop`);
  const entry = desktopEntry(options, icon);
  if (existsSync(file) && readFileSync(file, "utf8") === entry) return;
  mkdirSync(applications, { recursive: true });
  mkdirSync(path.dirname(icon), { recursive: true });
  writeFileSync(icon, options.icon);
  writeFileSync(file, entry);
  const settings = { env, timeout: LONGEST_RUN_MS };
  await run("update-desktop-database", [applications], settings).catch(() => {}); // often missing
  await run("xdg-mime", ["default", path.basename(file), `x-scheme-handler/${scheme}`], settings);
}

function desktopEntry(
  { name, scheme, command }: Pick<LinkSchemeOptions, "name" | "scheme" | "command">,
  icon: string,
): string {
  return [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Exec=${[...command.map(quoted), "%u"].join(" ")}`,
    `Icon=${escaped(icon)}`,
    `MimeType=x-scheme-handler/${scheme};`,
    `StartupWMClass=${name}`,
    "Terminal=false",
    "",
  ].join("\n");
}

/** An argument of `Exec`: quoted for the command line, then escaped as every text of the file. */
function quoted(argument: string): string {
  return escaped(`"${argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`);
}

function escaped(value: string): string {
  return value.replaceAll("\\", "\\\\").replaceAll("\n", "\\n");
}
