import { Worker } from "node:worker_threads";

/**
 * Ends this process for good after a while, should its own exit hang. A thread does it: the main one
 * may be stuck by then.
 */
export function armExitWatchdog(ms: number): void {
  try {
    const worker = new Worker(watchdogSource(ms), { eval: true, stdout: true, stderr: true });
    worker.on("error", () => {});
    worker.unref();
  } catch {
    // The exit goes on without it.
  }
}

function watchdogSource(ms: number): string {
  const waitMs = Math.max(0, Math.floor(ms));
  return `Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ${waitMs});
process.kill(process.pid, "SIGKILL");`;
}
