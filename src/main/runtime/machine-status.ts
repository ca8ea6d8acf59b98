import {
  DetectedHarness,
  type MachineStatus,
  type RuntimeStatusRecord,
  type ThisMachine,
} from "@quillmere/schema/bridge/machine.ts";
import type { WatcherState } from "../watchers/watcher-manager.ts";

/** What is known about this computer's runtime. */
export interface RuntimeView {
  /** The state of the `runtime` child; nothing before its first start. */
  child: WatcherState | undefined;
  /** What it last wrote about itself. */
  record: RuntimeStatusRecord | undefined;
  /** Another runtime takes this computer's runs. */
  blockedBy: { pid: number } | undefined;
}

/** For the windows. `machine` comes from the tool's own settings. */
export function machineStatus(view: RuntimeView, machine: ThisMachine | undefined): MachineStatus {
  const { record, blockedBy } = view;
  const known = machine ?? (record && { runtimeId: record.runtimeId, name: record.name }) ?? null;
  return {
    machine: known,
    harnesses: (record?.harnesses ?? []).map((harness) => DetectedHarness.parse(harness)),
    lastError: record?.lastError ?? null,
    ...(record?.hurdle && { hurdle: record.hurdle }),
    started: record?.started.length ?? 0,
    awaiting: (record?.awaiting ?? []).map(({ sessionId }) => sessionId),
    conflict: record?.conflict ?? null,
    ...(blockedBy && { blockedBy }),
    state: stateOf(view, known !== null),
  };
}

function stateOf(
  { child, record, blockedBy }: RuntimeView,
  isSetUp: boolean,
): MachineStatus["state"] {
  if (child === "failed") return "stopped";
  if (record && child === "running" && !blockedBy) return record.accepting ? "accepting" : "paused";
  return isSetUp ? "starting" : "not-set-up";
}
