import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { jsonBytes } from "@quillmere/backend/store/json-bytes.ts";
import { madeBackend, madeTranscript } from "@quillmere/backend/test-transcript.ts";

export const name = "the slowest of 20 calls while a month is imported";
export const goal = 5;

const ROUNDS = 3;
const MONTH = 500;
/** Of mixed size: most sessions are short, some are very long. */
const SIZES = [20, 40, 80, 150, 1200];
/** A person's calls are spread over the import. */
const PAUSE_MS = 50;

const sessionId = randomUUID();
const { backend, admission } = await madeBackend({ [sessionId]: 1000 });

/** In times of the slowest of the same 20 calls at rest. */
export async function ratio(): Promise<number> {
  let [rest, busy] = [Infinity, Infinity];
  for (let round = 0; round < ROUNDS; round += 1) {
    rest = Math.min(rest, await slowestCall());
    const month = madeMonth();
    let isOver = false;
    const imported = importAll(month, () => isOver);
    busy = Math.min(busy, await slowestCall());
    isOver = true;
    if (await imported) throw new Error("The import ended before the last call.");
  }
  return busy / rest;
}

/** As the daemon's capture hands them in: JSON that the main thread does not read. */
function madeMonth() {
  return Array.from({ length: MONTH }, (_, place) =>
    madeTranscript(randomUUID(), SIZES[place % SIZES.length] ?? 0, place % 30),
  )
    .flat()
    .map((events) => jsonBytes({ events, from: "capture" }));
}

/** Answers whether everything was imported before it was told to stop. */
async function importAll(month: ReturnType<typeof madeMonth>, isOver: () => boolean) {
  for (const batch of month) {
    if (isOver()) return false;
    await backend.performBytes("log.append", batch, admission);
  }
  return true;
}

async function slowestCall(): Promise<number> {
  const calls = [
    () => backend.call("sessions.list", { limit: 50 }, admission),
    () => backend.call("terminal.page", { sessionId }, admission),
    () => backend.call("search.universal", { query: "pier" }, admission),
    () => backend.call("sessions.rename", { sessionId, name: randomUUID() }, admission),
  ];
  let slowest = 0;
  for (let round = 0; round < 5; round += 1) {
    for (const call of calls) {
      await sleep(PAUSE_MS);
      const startedAt = performance.now();
      await call();
      slowest = Math.max(slowest, performance.now() - startedAt);
    }
  }
  return slowest;
}
