import { parentPort, workerData } from "node:worker_threads";
import { freeMemoryAtRest } from "@quillmere/computer/memory/free-memory.ts";
import { StoreService } from "./store-service.ts";

if (!parentPort) throw new Error("This file is a store's thread.");

new StoreService(parentPort, workerData);
freeMemoryAtRest();
