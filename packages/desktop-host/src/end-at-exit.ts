import type { ChildProcess } from "node:child_process";

/** For a program that asks the person something: after this process nobody would hear the answer. */
export function endAtExit(program: ChildProcess): void {
  const end = () => program.kill("SIGKILL");
  process.once("exit", end);
  program.once("close", () => process.off("exit", end));
}
