import { spawn } from "node:child_process";
import module from "node:module";

/**
 * Another program takes the place of this one: nothing stays in memory, and signals go straight to
 * it. Where Node can't do that, this process waits for the program and ends as it does.
 *
 * @param {string} program
 * @param {string[]} args
 */
export function goOnAs(program, args) {
  module.flushCompileCache?.(); // Node else writes it only when it ends
  process.execve?.(program, [program, ...args], { ...process.env });
  const child = spawn(program, args, { stdio: "inherit" });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
    process.on(signal, () => child.kill(signal));
  }
  child.on("exit", (status) => process.exit(status ?? 1));
}
