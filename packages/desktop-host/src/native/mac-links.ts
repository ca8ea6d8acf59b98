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

/** Forgets the app `$0` and the note `$1`: should ours come back, it claims its links again. */
const REMOVAL = `PATH="$PATH:${LAUNCH_SERVICES}"; lsregister -u "$0"; rm -rf "$0" "$1"`;

/** What it starts stands in the app's own description, and the link is one more argument: neither is code. */
const APPLET = `
use framework "Foundation"
use scripting additions
on open location theLink
  set theInfo to current application's NSBundle's mainBundle()'s infoDictionary()
  set theProgram to theInfo's objectForKey:"LinkProgram"
  set theArguments to (theInfo's objectForKey:"LinkArguments")'s arrayByAddingObject:theLink
  set theFiles to current application's NSFileManager's defaultManager()
  if not ((theFiles's fileExistsAtPath:theProgram) as boolean) then
    set theProgram to "/bin/sh"
    set theArguments to theInfo's objectForKey:"LinkRemoval"
  end if
  current application's NSTask's launchedTaskWithLaunchPath:theProgram arguments:theArguments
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
  const removal = { LinkRemoval: ["-c", REMOVAL, app, note] };
  const described = { ...JSON.parse(stdout), ...description(options), ...removal };
  writeFileSync(info, JSON.stringify(described));
  await run("plutil", ["-convert", "xml1", info], settings);
  // The description is part of what was signed. Unsigned it works too, where nobody is stricter.
  await run("codesign", ["--force", "--sign", "-", app], settings).catch(() => {});
  await run("lsregister", ["-f", app], settings);
}

function description({ name, scheme, command: [program, ...words] }: LinkSchemeOptions) {
  return {
    CFBundleIdentifier: `com.${scheme}.links`,
    CFBundleName: name,
    CFBundleURLTypes: [{ CFBundleURLName: name, CFBundleURLSchemes: [scheme] }],
    LSUIElement: true, // no icon in the Dock
    LinkProgram: program,
    LinkArguments: words,
  };
}
