import { parentPort, workerData } from "node:worker_threads";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { freeMemoryAtRest } from "@quillmere/api-client/free-memory.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { CaptureEngine } from "@quillmere/capture/engine.ts";
import type { HandedPost, HookPost } from "@quillmere/capture/hook-post.ts";
import { CaptureRoutes } from "@quillmere/capture/routes.ts";
import { captureHere } from "../capture-here.ts";
import { localStores } from "./local-stores.ts";
import { ThreadCalls } from "./thread-calls.ts";

if (!parentPort) throw new Error("This file is the daemon's capture thread.");

const env: Environment = workerData;
const daemon = new ThreadCalls(parentPort, {
  hook: (post: HookPost) => engine.hooks.take(post),
  handed: (post: HandedPost) => engine.hooks.handed(post),
  stop: () => engine.stop(),
});
const routes = new CaptureRoutes({ env, local: localStores(() => daemon) });
const engine = new CaptureEngine({
  ...captureHere(env, routes),
  roots: () => readEnabledRoots(env),
  log: (line) => void daemon.call("log", line),
});
engine.start();
freeMemoryAtRest();
