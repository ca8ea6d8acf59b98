import { execFile } from "node:child_process";
import { rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import type { LinkSchemeOptions } from "../desktop/link-scheme.ts";

const run = promisify(execFile);
const LONGEST_RUN_MS = 30_000;
/** Holds the program that tells macOS of an app. */
const LAUNCH_SERVICES =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support";

/** The link is one more argument, never code. */
const APPLET = `
on open location theLink
  set theOpener to (POSIX path of (path to me)) & "Contents/Resources/open-link"
  do shell script "/bin/sh " & (quoted form of theOpener) & " " & (quoted form of theLink) & " >/dev/null 2>&1 &"
end open location`;

/** macOS gives links only to apps: a very small one, made here, passes them on. */
export async function claimLinksOnMac(options: LinkSchemeOptions, note: string): Promise<void> {
  const { name, env, folder } = options;
  const app = path.join(folder, `${name}.app`);
  const PATH = `${env.PATH}:${LAUNCH_SERVICES}`;
  const settings = { env: { ...env, PATH }, timeout: LONGEST_RUN_MS };
  rmSync(app, { recursive: true, force: true });
  const lines = APPLET.trim().split("\n");
  await run("osacompile", ["-o", app, ...lines.flatMap((line) => ["-e", line])], settings);
  const info = path.join(app, "Contents", "Info.plist");
  const { stdout } = await run("plutil", ["-convert", "json", "-o", "-", info], settings);
  writeFileSync(info, JSON.stringify({ ...JSON.parse(stdout), ...description(options) }));
  await run("plutil", ["-convert", "xml1", info], settings);
  writeFileSync(path.join(app, "Contents", "Resources", "open-link"), opener(options, app, note));
  // All that is part of what was signed. Unsigned it works too, where nobody is stricter: without the
  // developer's tools `codesign` would ask the person to install them.
  await run("xcode-select", ["-p"], settings)
    .then(() => run("codesign", ["--force", "--sign", "-", app], settings))
    .catch(() => {});
  await run("lsregister", ["-f", app], settings);
}

function description({ name, scheme }: LinkSchemeOptions) {
  return {
    CFBundleIdentifier: `com.${scheme}.links`,
    CFBundleName: name,
    CFBundleURLTypes: [{ CFBundleURLName: name, CFBundleURLSchemes: [scheme] }],
    LSUIElement: true, // no icon in the Dock
  };
}

/** When our program was deleted, its links go, too; should it come back, it claims them again. */
function opener({ command }: LinkSchemeOptions, app: string, note: string): string {
  const [program = ""] = command;
  return `if [ -e ${quoted(program)} ]; then exec ${command.map(quoted).join(" ")} "$1"; fi
PATH="$PATH:${LAUNCH_SERVICES}"
lsregister -u ${quoted(app)}
rm -rf ${quoted(app)} ${quoted(note)}
`;
}

/** Between such quotes the shell takes every letter but the quote itself as it is. */
function quoted(word: string): string {
  return `'${word.replaceAll("'", `'\\''`)}'`;
}
