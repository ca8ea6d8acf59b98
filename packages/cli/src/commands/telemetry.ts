import {
  setInternalMachine,
  setTelemetry,
  TELEMETRY_SUMMARY,
  telemetryStatus,
} from "@quillmere/api-client/usage/telemetry.ts";
import { readArguments, unknownWord } from "../arguments.ts";
import type { Command } from "../command.ts";

/** Shows or changes whether this installation counts its use. */
export const telemetry: Command = async ({ env, args, print, now }) => {
  const form = { verb: "telemetry", values: ["[on, off, internal or external]"] };
  const [what] = readArguments(args, form).values;
  if (what === "on" || what === "off") setTelemetry(what === "on", env, now);
  else if (what === "internal" || what === "external") {
    setInternalMachine(what === "internal", env);
  } else if (what !== undefined) {
    throw unknownWord("telemetry", what);
  }
  const { enabled, variable } = telemetryStatus(env);
  print(`Counting is ${enabled ? "on" : "off"}${variable ? `, because ${variable} is set` : ""}.`);
  print(TELEMETRY_SUMMARY);
};
