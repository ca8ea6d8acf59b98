import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { RunDeclineReason, RunRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import { machineAt, runEvent } from "./run-place.ts";
import { readRuntimeConfig } from "./runtime-config.ts";

/** Says, for everybody who waits for the run, why it does not start. */
export async function declineRun(
  { requestId, sessionId }: Pick<RunRequestedPayload, "requestId" | "sessionId">,
  place: RunPlace,
  why: { reason: RunDeclineReason; detail: string },
  env: Environment,
  now: number,
): Promise<void> {
  const { runtimeId } = readRuntimeConfig(env);
  const payload = { sessionId, requestId, runtimeId, ...why };
  const key = `${requestId}:declined`;
  const event = runEvent(place, "quillmere.session.run_declined", payload, { key, now });
  await machineAt(place, env).mutate("log.append", { events: [event], from: "runtime" });
}
