import type { Agent } from "./agents.ts";

/** As the app lists them. */
export function detectedHarnesses(agents: readonly Agent[]) {
  return agents.map(({ id, label, path, ready, missing, saves, help }) => ({
    id,
    label,
    ready,
    installed: path !== undefined,
    missing: missing ?? null,
    path: path ?? null,
    app: null,
    saves,
    ...(help && { help }),
  }));
}
