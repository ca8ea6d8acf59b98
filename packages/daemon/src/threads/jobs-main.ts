import { parentPort, workerData } from "node:worker_threads";
import { freeMemoryAtRest } from "@quillmere/api-client/free-memory.ts";
import type { LocalModelProvider } from "@quillmere/schema/procedures/model-keys.ts";
import type { ActionRequest } from "../actions/action.ts";
import { Jobs } from "../jobs/jobs.ts";
import type { ModelAccess } from "../model/model-access.ts";
import { localStores } from "./local-stores.ts";
import { ThreadCalls } from "./thread-calls.ts";

if (!parentPort) throw new Error("This file is the daemon's thread for its jobs.");

const daemon = new ThreadCalls(parentPort, {
  action: (name: [string, string], request: ActionRequest) => jobs.answer(name, request),
  modelInUse: async () => (await jobs.model()).inUse(),
  modelAccess: async () => (await jobs.model()).access(),
  noteModelRejected: async (access: ModelAccess, status: number) =>
    (await jobs.model()).noteRejected(access, status),
  addModelKey: async (provider: LocalModelProvider, key: string) =>
    (await jobs.model()).add(provider, key),
  removeModelKey: async (provider: LocalModelProvider) => (await jobs.model()).remove(provider),
  stop: () => jobs.stop(),
});
const jobs = new Jobs({
  env: workerData,
  stores: localStores(() => daemon),
  onPresence: (workspaceId, told) => void daemon.call("onPresence", workspaceId, told),
  now: Date.now,
  log: (line) => void daemon.call("log", line),
});
jobs.start();
freeMemoryAtRest();
