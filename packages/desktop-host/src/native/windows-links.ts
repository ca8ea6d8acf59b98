import { execFile } from "node:child_process";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import type { LinkSchemeOptions } from "../desktop/link-scheme.ts";
import { asciiJson } from "./ascii-json.ts";

const LONGEST_RUN_MS = 10_000;

/**
 * When the app was deleted, its links go, too; should it come back, it claims them again. Else this
 * starts the command without a console window, which would end the app when somebody closes it. Only
 * the first argument counts, and no quote in it: a link must not become two of them.
 */
const OPEN_LINK = `var files = new ActiveXObject("Scripting.FileSystemObject");
if (files.FileExists(command[0])) {
  var words = command.slice(1).concat(WScript.Arguments(0).replace(/"/g, "%22"));
  new ActiveXObject("Shell.Application")
    .ShellExecute(command[0], '"' + words.join('" "') + '"', "", "open", 0);
} else {
  if (files.FileExists(note)) files.DeleteFile(note);
  var registry = new ActiveXObject("WScript.Shell");
  // Only a key without others below it can be deleted.
  var keys = ["shell\\\\open\\\\command\\\\", "shell\\\\open\\\\", "shell\\\\", ""];
  for (var at = 0; at < keys.length; at++) registry.RegDelete(key + "\\\\" + keys[at]);
}
`;

/** Tells the registry of this account that links of the scheme open the app. */
export async function claimLinksOnWindows(options: LinkSchemeOptions, note: string): Promise<void> {
  const { name, scheme, command, env, folder } = options;
  const script = path.join(folder, "open-link.js");
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const facts = Object.entries({ command, key, note });
  const lines = facts.map(([fact, value]) => `var ${fact} = ${asciiJson(value)};\n`);
  writeFileSync(script, lines.join("") + OPEN_LINK);
  const values = [
    [key, "/ve", "/d", `URL:${name}`],
    [key, "/v", "URL Protocol", "/d", ""],
    [`${key}\\shell\\open\\command`, "/ve", "/d", `wscript.exe //B //E:JScript "${script}" "%1"`],
  ];
  for (const value of values) {
    await promisify(execFile)("reg.exe", ["add", ...value, "/f"], {
      env,
      timeout: LONGEST_RUN_MS,
      windowsHide: true,
    });
  }
}
