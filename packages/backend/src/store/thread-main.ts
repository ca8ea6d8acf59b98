import { parentPort, workerData } from "node:worker_threads";
import { outcomeOf } from "./call.ts";
import { openStore } from "./open-store.ts";
import { performRead, performWrite } from "./perform.ts";
import { rebuildModels } from "./rebuild.ts";
import { openDatabase } from "./sql.ts";
import type { ThreadData, ThreadOrder, ThreadReply } from "./store-thread.ts";

const { file, role }: ThreadData = workerData;
const database = role === "writer" ? openStore(file) : openDatabase(file, "read");
const perform = role === "writer" ? performWrite : performRead;

parentPort?.on("message", (order: ThreadOrder) => {
  if (order === "stop") {
    parentPort?.close();
    return;
  }
  const { number, call } = order;
  reply({ number, outcome: outcomeOf(() => perform(database, call)) });
});
process.on("exit", () => database.close());
reply("ready");
if (role === "writer") rebuildInSlices(rebuildModels(database));

function reply(message: ThreadReply): void {
  parentPort?.postMessage(message);
}

/** Other work gets its turn between two slices. */
function rebuildInSlices(slices: Generator<void>): void {
  if (!slices.next().done) setImmediate(rebuildInSlices, slices);
}
