import { spawn } from "node:child_process";
import module from "node:module";

const isWindows = process.platform === "win32";

/**
 * Another program takes the place of this one: nothing stays in memory, and signals go straight to
 * it. Where Node can't do that, this process waits for the program and ends as it does.
 *
 * @param {string} program
 * @param {string[]} args
 */
export function goOnAs(program, args) {
  module.flushCompileCache?.(); // Node else writes it only when it ends
  // Windows has nothing like it, and there Node's function throws.
  if (!isWindows) process.execve?.(program, [program, ...args], { ...process.env });
  const child = spawn(program, args, { stdio: "inherit" });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
    // On Windows the program hears of Ctrl+C itself, and `kill` would end it without a word.
    process.on(signal, () => isWindows || child.kill(signal));
  }
  child.on("exit", (status) => process.exit(status ?? 1));
}
