import { setFlagsFromString } from "node:v8";

/**
 * On Windows Node crashes when it is told to exit while V8 still optimizes the WebAssembly that reads the
 * answers of `fetch`, which it does after a few of them. For a program's `main.ts`, before the first.
 */
export function mayExitAfterRequests(platform: NodeJS.Platform): void {
  if (platform !== "win32") return;
  setFlagsFromString("--no-wasm-dynamic-tiering");
  setFlagsFromString("--no-wasm-tier-up");
}
