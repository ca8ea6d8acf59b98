import { parentPort, workerData } from "node:worker_threads";
import { type Outcome, outcomeOf } from "./call.ts";
import { openStore } from "./open-store.ts";
import { performRead, performWrites } from "./perform.ts";
import { rebuildModels } from "./rebuild.ts";
import { openDatabase } from "./sql.ts";
import type { Order, ThreadData, ThreadReply } from "./store-thread.ts";

/** Writes that wait together share a transaction. More would keep the others waiting. */
const WRITES_TOGETHER = 4;

const { file, role, renamed }: ThreadData = workerData;
const database = role === "writer" ? openStore(file, renamed) : openDatabase(file, "read");
const waiting: Order[] = [];

parentPort?.on("message", (order: Order | "stop") => {
  if (order === "stop") {
    while (waiting.length > 0) performSome();
    parentPort?.close();
    return;
  }
  if (waiting.push(order) === 1) setImmediate(performAll);
});
process.on("exit", () => database.close());
reply("ready");
if (role === "writer") rebuildInSlices(rebuildModels(database));

function performAll(): void {
  if (waiting.length > 0) performSome();
  if (waiting.length > 0) setImmediate(performAll);
}

function performSome(): void {
  const orders = waiting.splice(0, WRITES_TOGETHER);
  const calls = orders.map(({ call }) => call);
  const outcomes: Outcome[] =
    role === "writer"
      ? performWrites(database, calls)
      : calls.map((call) => outcomeOf(() => performRead(database, call)));
  for (const [place, { number }] of orders.entries()) {
    const outcome = outcomes[place];
    if (outcome) reply({ number, outcome });
  }
}

function reply(message: ThreadReply): void {
  parentPort?.postMessage(message);
}

/** Other work gets its turn between two slices. */
function rebuildInSlices(slices: Generator<void>): void {
  if (!slices.next().done) setImmediate(rebuildInSlices, slices);
}
