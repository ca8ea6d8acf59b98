import { execFileSync } from "node:child_process";
import { appendFileSync, copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

/** The place in Node's binary that says whether a program was put into it. */
const FUSE = "NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2";

/** The end of its own file, after the last zero byte, is what it runs. */
const RUNS_ITS_END = `
const [fs, path] = [require("node:fs"), require("node:path")];
const program = fs.readFileSync(process.execPath);
process.argv.splice(1, 1);
new Function("fs", "path", String(program.subarray(program.lastIndexOf(0) + 1)))(fs, path);`;

let windowsProgram: string | undefined;

/**
 * For tests: a program that is one file and no script, as releases of the tool are. It runs lines of
 * JavaScript; its arguments stand in `process.argv` from 1 on.
 */
export function makeRelease(file: string, script: string): void {
  mkdirSync(dirname(file), { recursive: true });
  if (process.platform === "win32") {
    windowsProgram ??= makeWindowsProgram();
    copyFileSync(windowsProgram, file);
    appendFileSync(file, `\0${script}`);
    return;
  }
  // Without "#!" at its top a script counts as a program, and the system runs it all the same.
  const [node, lines] = [process.execPath, script].map((word) => word.replaceAll("'", "'\\''"));
  writeFileSync(file, `exec '${node}' --eval '${lines}' -- "$@"\n`, { mode: 0o755 });
}

/** Windows starts nothing but real programs. */
function makeWindowsProgram(): string {
  const folder = mkdtempSync(join(tmpdir(), "qm-release-"));
  const at = (name: string) => join(folder, name);
  writeFileSync(at("main.cjs"), RUNS_ITS_END);
  const settings = {
    main: at("main.cjs"),
    output: at("blob"),
    disableExperimentalSEAWarning: true,
  };
  writeFileSync(at("settings"), JSON.stringify(settings));
  const node = (...args: string[]) => execFileSync(process.execPath, args, { stdio: "ignore" });
  node("--experimental-sea-config", at("settings"));
  copyFileSync(process.execPath, at("program.exe"));
  const postject = fileURLToPath(import.meta.resolve("postject/dist/cli.js"));
  node(postject, at("program.exe"), "NODE_SEA_BLOB", at("blob"), "--sentinel-fuse", FUSE);
  return at("program.exe");
}
