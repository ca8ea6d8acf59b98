/**
 * One Ctrl+C arrives several times: from the terminal, and from each program between it and the app
 * that passes it on.
 */
const SAME_PRESS_MS = 500;

/** The first signal quits without a question, a second one ends the process at once. */
export function quitOnSignals(
  source: { on: (signal: "SIGTERM" | "SIGINT", listener: () => void) => unknown },
  { quit, exitNow }: { quit: () => void; exitNow: () => void },
  now: () => number = Date.now,
): void {
  let firstAt: number | undefined;
  const hear = () => {
    if (firstAt === undefined) {
      firstAt = now();
      quit();
    } else if (now() - firstAt >= SAME_PRESS_MS) {
      exitNow();
    }
  };
  source.on("SIGTERM", hear);
  source.on("SIGINT", hear);
}
