import type { ChildProcess } from "node:child_process";

/** Programs that run once, for an answer that only the app waits for. */
const running = new Set<ChildProcess>();

/** One that is stuck must not outlive the app. */
export function endWithApp(program: ChildProcess): void {
  running.add(program);
  program.once("close", () => running.delete(program));
}

/** For the last moment of this process, when nothing can be waited for any more. */
export function endLeftovers(): void {
  for (const program of running) program.kill("SIGKILL");
}
