import { randomUUID } from "node:crypto";
import { madeBackend } from "@quillmere/backend/made-transcript.ts";

export const name = "sessions.list and attention.queue with 5,000 sessions";
export const goal = 3;

/** Lists never touch the log, so a few events for each session stand for many. */
const few = await madeBackend(madeSessions(50));
const many = await madeBackend(madeSessions(5000));

/** The same calls with 50 sessions. */
export const yardstick = () => readLists(few);
export const subject = () => readLists(many);

function madeSessions(count: number): Record<string, number> {
  return Object.fromEntries(Array.from({ length: count }, () => [randomUUID(), 10]));
}

async function readLists({ backend, admission }: typeof few): Promise<void> {
  for (let round = 0; round < 20; round += 1) {
    await backend.call("sessions.list", { limit: 50 }, admission);
    await backend.call("attention.queue", {}, admission);
  }
}
