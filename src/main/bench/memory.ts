import { spawn } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { memoryMb, processesOf } from "@quillmere/desktop-host/test-processes.ts";
import { openWithSessions } from "../test-app/many-sessions.ts";
import { openEmptyWindow } from "../test-app/measured-start.ts";
import { FAST_MINUTE_MS, type TestApp } from "../test-app/test-app.ts";

export const name = "memory of all processes with 5,000 sessions after an hour";
/**
 * Two fifths are the daemon's. A thread of Node takes 8 MB before it does anything, and it has four; the
 * code of the backend takes 9 MB in each of three, and what SQLite keeps of a large store up to 8 MB.
 */
export const goal = 2;

const SESSIONS = 5000;
/** Node gives back what it took for a busy time once a quiet one has lasted. */
const SETTLED_MS = 90_000;

/** What a window that shows a session asks in a minute. */
const POLL_A_MINUTE = `async () => {
  const ask = async (path, input) => (await quillmere.api.query(path, input)).data;
  const { sessions: [{ sessionId }] } = await ask("sessions.list", { limit: 50 });
  let since = null;
  for (let second = 0; second < 60; second += 2) {
    since = (await ask("terminal.page", { sessionId, since })).cursor ?? since;
    if (second % 5 > 1) continue;
    await Promise.all([ask("sessions.list", { limit: 50 }), ask("attention.queue", {})]);
  }
}`;

/** An hour in a hurry and then a moment of rest, in times of an empty window and an empty Node process. */
export async function ratio(): Promise<number> {
  const { home, app, close } = await openWithSessions(SESSIONS, { program: "fast-test-app" });
  try {
    for (let minute = 0; minute < 60; minute++) await passMinute(app);
    await app.inPage("() => comeToRest()", "none");
    const window = await openEmptyWindow(process);
    const node = spawn(process.execPath, ["--eval", "setInterval(() => {}, 60_000)"]);
    await pause(SETTLED_MS);
    const emptyMb = memoryMb([...window.processes(), node.pid ?? 0]);
    node.kill();
    window.close();
    return memoryMb(processesOf(home.path)) / emptyMb;
  } finally {
    await close();
  }
}

async function passMinute(app: TestApp): Promise<void> {
  await Promise.all([app.inPage(POLL_A_MINUTE), pause(FAST_MINUTE_MS)]);
}
