import { setTimeout as pause } from "node:timers/promises";
import { canStartDisplay, startDisplay } from "@quillmere/desktop-host/test-display.ts";
import { processesOf, processorMs } from "@quillmere/desktop-host/test-processes.ts";
import { openWithSessions } from "../test-app/many-sessions.ts";

export const name = "processor time of all processes in a quiet minute, in % of a core";
export const goal = 1;

const { env } = process;
const MINUTE_MS = 60_000;
/** The work of the start is over by then. */
const SETTLED_MS = 30_000;

export async function ratio(): Promise<number> {
  const { PATH } = env;
  const display = canStartDisplay({ PATH }) ? await startDisplay({ PATH }) : undefined;
  const { home, close } = await openWithSessions(20, { env: display?.env });
  try {
    await pause(SETTLED_MS);
    const before = processorMs(processesOf(home.path));
    await pause(MINUTE_MS);
    return (100 * (processorMs(processesOf(home.path)) - before)) / MINUTE_MS;
  } finally {
    await close();
    await display?.stop();
  }
}
