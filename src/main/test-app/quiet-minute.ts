import { setTimeout as pause } from "node:timers/promises";
import { canStartDisplay, startDisplay } from "@quillmere/desktop-host/test-display.ts";
import { processesOf } from "@quillmere/desktop-host/test-processes.ts";
import { openWithSessions } from "./many-sessions.ts";

const { env } = process;
const MINUTE_MS = 60_000;
/** The work of the start is over by then, and its garbage collected: Node and the browser do that once at rest. */
const SETTLED_MS = 90_000;

/** How much a count of all processes grows in a minute with the window open and nothing to do. */
export async function inQuietMinute(count: (pids: number[]) => number): Promise<number> {
  const { PATH } = env;
  const display = canStartDisplay({ PATH }) ? await startDisplay({ PATH }) : undefined;
  const { home, close } = await openWithSessions(20, { env: display?.env });
  try {
    await pause(SETTLED_MS);
    const before = count(processesOf(home.path));
    await pause(MINUTE_MS);
    return count(processesOf(home.path)) - before;
  } finally {
    await close();
    await display?.stop();
  }
}
