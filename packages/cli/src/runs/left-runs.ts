import type { Environment } from "@quillmere/auth-client/environment.ts";
import { writeFailure } from "@quillmere/daemon/write-failure.ts";
import { machineAt, runEvent } from "../runtime/run-place.ts";
import { removeDocs } from "./agent-docs.ts";
import { leftOrders, type RunOrder, removeOrder } from "./run-order.ts";

/** Tells the end of runs whose process could not, and removes what they left behind. */
export async function settleLeftRuns(env: Environment, now: () => number): Promise<void> {
  for (const order of leftOrders(env)) {
    const isTold = await tellEnd(order, env, now()).then(
      () => true,
      (error) => writeFailure(error) === "refused",
    );
    if (!isTold) continue;
    removeOrder(order.request.requestId, env);
    removeDocs(order.request.requestId, env);
  }
}

async function tellEnd({ place, request, begun }: RunOrder, env: Environment, now: number) {
  if (!begun) return;
  const { runId, ending: reason } = begun;
  const { sessionId } = request;
  const ended = { sessionId, runId, reason };
  const key = `${runId}:ended`;
  const event = runEvent(place, "quillmere.session.run_ended", ended, { key, now });
  await machineAt(place, env).mutate("log.append", { events: [event], from: "runtime" });
}
