import { execFileSync } from "node:child_process";
import { appendFileSync, copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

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
  const [program, main] = [join(folder, "program.exe"), join(folder, "main.cjs")];
  writeFileSync(main, RUNS_ITS_END);
  const packer = new URL("../../../packages/cli/src/release/pack-program.ts", import.meta.url);
  const pack = `import { packProgram } from "${packer}";
    await packProgram(${JSON.stringify(program)}, ${JSON.stringify({ main })});`;
  execFileSync(process.execPath, ["--input-type=module", "--eval", pack], { stdio: "ignore" });
  return program;
}
