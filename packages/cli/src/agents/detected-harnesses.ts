import { OWN_AGENT } from "../own-agent/own-program.ts";
import type { FoundAgent } from "./agents.ts";

/** As the app lists them. */
export function detectedHarnesses(agents: readonly FoundAgent[]) {
  return agents.map(({ id, label, path, ready, missing, saves, help }) => ({
    id,
    label,
    ready,
    installed: path !== undefined,
    missing: missing ?? null,
    // Our own is no find, and comes with its first run.
    path: (id !== OWN_AGENT && path) || null,
    app: null,
    saves,
    ...(help && { help }),
  }));
}
