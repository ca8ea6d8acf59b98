import type { Environment } from "@quillmere/computer/environment.ts";
import { startDetached } from "../own-command.ts";
import { type RunOrder, saveOrder } from "./run-order.ts";

/** Starts a run in a process of its own. */
export function startRun(order: RunOrder, env: Environment): void {
  saveOrder(order, env);
  const pid = startDetached(["run", order.request.requestId], env);
  if (pid !== undefined) saveOrder({ ...order, pid }, env);
}
