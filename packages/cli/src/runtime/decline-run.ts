import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { RunDeclineReason, RunRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import type { Surroundings } from "../command.ts";
import { machineAt, runEvent } from "./run-place.ts";
import { readRuntimeConfig } from "./runtime-config.ts";

/** Says, for everybody who waits for the run, why it does not start. */
export async function declineRun(
  { requestId, sessionId }: Pick<RunRequestedPayload, "requestId" | "sessionId">,
  place: RunPlace,
  why: { reason: RunDeclineReason; detail: string },
  { env, now }: Pick<Surroundings, "env" | "now">,
): Promise<void> {
  const { runtimeId } = readRuntimeConfig(env);
  const payload = { sessionId, requestId, runtimeId, ...why };
  const key = `${requestId}:declined`;
  const event = runEvent(place, "quillmere.session.run_declined", payload, { key, now: now() });
  await machineAt(place, env).mutate("log.append", { events: [event], from: "runtime" });
}
