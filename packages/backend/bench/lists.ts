import { randomUUID } from "node:crypto";
import type { Admission, Backend } from "@quillmere/backend/backend.ts";
import { madeBackend } from "@quillmere/backend/test-transcript.ts";

export const name = "the slowest of four lists with 5,000 sessions";
/**
 * Search is the slowest, and swings between 1.6 and 3: it ranks the newest 300 matches, of which the few
 * sessions have 100, and takes half a millisecond there, or twice that until Node has compiled it well.
 */
export const goal = 3;

const ROUNDS = 15;
const CALLS_A_ROUND = 20;

type Call = (backend: Backend, admission: Admission) => Promise<unknown>;

const CALLS: Call[] = [
  (backend, admission) => backend.call("sessions.list", { limit: 50 }, admission),
  (backend, admission) => backend.call("attention.queue", {}, admission),
  (backend, admission) => backend.call("search.universal", { query: "tide" }, admission),
  (backend, admission) => backend.call("people.list", undefined, admission),
];

/** In times of the same call with 100 sessions. Each by itself: quick ones would hide a slow one. */
export async function ratio(): Promise<number> {
  const few = await backendWith(100);
  const many = await backendWith(5000);
  let slowest = 0;
  for (const call of CALLS) {
    let [yard, own] = [Infinity, Infinity];
    for (let round = 0; round < ROUNDS; round += 1) {
      yard = Math.min(yard, await timeOf(call, few));
      own = Math.min(own, await timeOf(call, many));
    }
    slowest = Math.max(slowest, own / yard);
  }
  return slowest;
}

function backendWith(sessions: number) {
  const ids = Array.from({ length: sessions }, () => randomUUID());
  return madeBackend(Object.fromEntries(ids.map((id) => [id, 10])));
}

async function timeOf(call: Call, { backend, admission }: Awaited<ReturnType<typeof madeBackend>>) {
  const startedAt = performance.now();
  for (let count = 0; count < CALLS_A_ROUND; count += 1) await call(backend, admission);
  return performance.now() - startedAt;
}
