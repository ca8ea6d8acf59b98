import { parentPort, workerData } from "node:worker_threads";
import { freeMemoryAtRest } from "@quillmere/api-client/free-memory.ts";
import { PROCEDURES } from "../routers/procedures.ts";
import { answerOf, type Call, type Outcome, outcomeOf } from "./call.ts";
import { parsedBytes } from "./json-bytes.ts";
import { openStore } from "./open-store.ts";
import { performRead, performWrites } from "./perform.ts";
import { rebuildModels } from "./rebuild.ts";
import { openDatabase } from "./sql.ts";
import type { Order, ThreadData, ThreadReply } from "./store-thread.ts";

/** Calls that wait together share a transaction. More would keep the others waiting. */
const CALLS_TOGETHER = 5;
/** The same for what machines hand in, whose calls differ in size: about 50 ms of work. */
const BYTES_TOGETHER = 2 * 1024 * 1024;

const { file, role, renamed }: ThreadData = workerData;
const opened = outcomeOf(() =>
  role === "writer" ? openStore(file, renamed) : openDatabase(file, "read"),
);
reply({ number: 0, outcome: opened.kind === "answer" ? { ...opened, answer: null } : opened });
const database = answerOf(opened);
/** What a person waits for is done before events that machines hand in. */
const waiting: { people: Order[]; machines: Order[] } = { people: [], machines: [] };

parentPort?.on("message", (order: Order | "stop") => {
  if (order === "stop") {
    rebuild?.return(undefined);
    while (isBusy()) performSome();
    parentPort?.close();
    return;
  }
  if (!isBusy()) setImmediate(performAll);
  take(order);
});
process.on("exit", () => database.close());
freeMemoryAtRest();
const rebuild = role === "writer" ? rebuildModels(file, database) : undefined;
if (rebuild) rebuildInSlices(rebuild);

function take(order: Order): void {
  const { canWait } = PROCEDURES.get(order.call.path) ?? {};
  const line = canWait ? waiting.machines : waiting.people;
  line.push(order);
}

function inputOf({ call: { path, input }, isUnread }: Order): unknown {
  const given = parsedBytes(input);
  return isUnread ? PROCEDURES.get(path)?.input.parse(given ?? {}) : given;
}

function answer({ number, isUnread }: Order, outcome: Outcome): void {
  const isText = isUnread && outcome.kind === "answer";
  const reached = isText ? { ...outcome, answer: JSON.stringify(outcome.answer ?? null) } : outcome;
  reply({ number, outcome: reached });
}

function isBusy(): boolean {
  return waiting.people.length + waiting.machines.length > 0;
}

function performAll(): void {
  if (isBusy()) performSome();
  if (isBusy()) setImmediate(performAll);
}

function performSome(): void {
  const { people, machines } = waiting;
  const orders =
    people.length > 0
      ? people.splice(0, CALLS_TOGETHER)
      : machines.splice(0, countTogether(machines));
  // Inputs are read no earlier than here: as objects they take several times the memory.
  const works = orders.flatMap((order) => {
    const read = outcomeOf((): Call => ({ ...order.call, input: inputOf(order) }));
    if (read.kind === "answer") return { order, call: read.answer };
    answer(order, read);
    return [];
  });
  const calls = works.map(({ call }) => call);
  const outcomes: Outcome[] =
    role === "writer"
      ? performWrites(database, calls)
      : calls.map((call) => outcomeOf(() => performRead(database, call)));
  for (const [place, { order }] of works.entries()) {
    const outcome = outcomes[place];
    if (outcome) answer(order, outcome);
  }
}

/** How many of the first calls go together: one at least, however large it is. */
function countTogether(orders: readonly Order[]): number {
  let bytes = 0;
  const tooMany = orders.findIndex(({ call }) => {
    bytes += call.input.byteLength;
    return bytes > BYTES_TOGETHER;
  });
  return tooMany === -1 ? orders.length : Math.max(1, tooMany);
}

function reply(message: ThreadReply): void {
  parentPort?.postMessage(message);
}

/** Other work gets its turn between two slices. Should it fail, the store goes on as it is. */
function rebuildInSlices(slices: Generator<void>): void {
  try {
    if (!slices.next().done) setImmediate(rebuildInSlices, slices);
  } catch (error) {
    process.emitWarning(`The read models could not be folded anew: ${error}`);
  }
}
