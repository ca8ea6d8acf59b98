import { messageOf } from "@quillmere/schema/words.ts";

export interface ShutdownSteps {
  stop: () => Promise<unknown>;
  /** Gives an update the time to get ready for its installation. */
  waitForUpdate: (ms: number) => Promise<unknown>;
  updateWaitMs: number;
  log: (line: string) => void;
  stopTimeoutMs?: number;
}

/** What must end before the process does. Each step has its bound, and none can fail the quit. */
export async function shutdown({
  stop,
  waitForUpdate,
  updateWaitMs,
  log,
  stopTimeoutMs = 10_000,
}: ShutdownSteps): Promise<void> {
  await Promise.all([
    bounded("stopping the runtime and watchers", stop, stopTimeoutMs, log),
    // The updater ends its wait by itself; the second more lets it say so.
    bounded("waiting for the update", () => waitForUpdate(updateWaitMs), updateWaitMs + 1_000, log),
  ]);
}

/** Says so when the work fails or takes too long, and never rejects. */
export function bounded(
  what: string,
  work: () => Promise<unknown>,
  ms: number,
  log: (line: string) => void,
): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => {
      log(`${what} did not finish within ${Math.round(ms / 1000)}s; quitting anyway`);
      resolve();
    }, ms);
    const settle = () => {
      clearTimeout(timer);
      resolve();
    };
    const done = (async () => work())();
    done.then(settle, (error) => {
      log(`${what} failed: ${messageOf(error)}`);
      settle();
    });
  });
}
