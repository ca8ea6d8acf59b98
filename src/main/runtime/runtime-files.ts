import path from "node:path";
import { type Environment, quillmereFolder } from "@quillmere/computer/environment.ts";
import { readJsonFile } from "@quillmere/computer/files/json-file.ts";
import { RuntimeStatusRecord, type ThisMachine } from "@quillmere/schema/bridge/machine.ts";
import { z } from "zod";

const MAX_NAME = 80;

/** The tool writes both files; the app only reads them. */
const MachineFile = z.object({
  runtimeId: z.string().regex(/^rt_[A-Za-z0-9]{10,40}$/),
  name: z.string().catch(""),
});

/** What the runtime says that it does now. */
export function readRuntimeStatus(env: Environment): RuntimeStatusRecord | undefined {
  const file =
    env.QUILLMERE_RUNTIME_STATUS || path.join(quillmereFolder(env), "runtime-status.json");
  return RuntimeStatusRecord.safeParse(readJsonFile(file)).data;
}

/** This computer as a place that takes runs, once it was set up as one. */
export function readThisMachine(env: Environment): ThisMachine | undefined {
  const file = env.QUILLMERE_RUNTIME_CONFIG || path.join(quillmereFolder(env), "runtime.json");
  const machine = MachineFile.safeParse(readJsonFile(file)).data;
  if (!machine) return undefined;
  const name = machine.name.trim().slice(0, MAX_NAME) || "This machine";
  return { runtimeId: machine.runtimeId, name };
}
