import {
  setTelemetry,
  TELEMETRY_SUMMARY,
  telemetryStatus,
} from "@quillmere/api-client/usage/telemetry.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { TelemetryView } from "@quillmere/schema/bridge/telemetry.ts";

/** The anonymous daily counts, as their switch shows them. `sends`: this build sends them at all. */
export function telemetryView(sends: boolean, env: Environment): TelemetryView {
  const { enabled, reason } = telemetryStatus(env);
  return { sends, on: enabled, lockedOff: reason === "env", summary: TELEMETRY_SUMMARY };
}

/** The choice holds for the command-line tool too. */
export function setTelemetryOn(sends: boolean, on: unknown, env: Environment): TelemetryView {
  if (typeof on !== "boolean") throw new Error("Say whether the daily count is on.");
  setTelemetry(on, env);
  return telemetryView(sends, env);
}
