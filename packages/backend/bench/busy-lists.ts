import { randomUUID } from "node:crypto";
import { madeBackend } from "@quillmere/backend/made-transcript.ts";

export const name = "sessions.list and attention.queue with 5,000 sessions";
export const goal = 3;

const LIVE = 8;

const few = await busyBackend(50, 10);
const many = await busyBackend(5000, 10_000);

/** The same calls with 50 sessions. */
export const yardstick = () => readLists(few);
export const subject = () => readLists(many);

/** Lists never touch the log, so a few events for each session stand for many, but in those that run. */
async function busyBackend(count: number, eventsWhileLive: number) {
  const sessions = Array.from({ length: count }, () => randomUUID());
  const events = sessions.map((id, place) => [id, place < LIVE ? eventsWhileLive : 10]);
  const made = await madeBackend(Object.fromEntries(events));
  const report = { host: "mini", alive: sessions.slice(0, LIVE), gone: [] };
  await made.backend.call("capture.heartbeat", report, made.admission);
  return made;
}

async function readLists({ backend, admission }: typeof few): Promise<void> {
  for (let round = 0; round < 20; round += 1) {
    await backend.call("sessions.list", { limit: 50 }, admission);
    await backend.call("attention.queue", {}, admission);
  }
}
