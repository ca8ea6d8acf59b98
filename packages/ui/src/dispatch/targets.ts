import { isOnline, type RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";

const MINUTE = 60_000;

/** A place where a run can go. */
export interface TargetOption {
  /** "cloud", or the machine's runtime id. */
  key: string;
  kind: "cloud" | "runtime";
  name: string;
  state: "ready" | "paused" | "offline";
  detail: string;
  /** The machine that this app runs on. */
  thisMachine: boolean;
  runtime?: RuntimeRow;
}

export interface TargetFacts {
  runtimes: readonly RuntimeRow[];
  /** Runs can go to the cloud. */
  cloud: boolean;
  thisRuntimeId?: string;
  /** As the operating system names itself: "darwin", "win32", "linux". */
  platform?: string;
  now: number;
}

const CLOUD: TargetOption = {
  key: "cloud",
  kind: "cloud",
  name: "Cloud",
  state: "ready",
  detail: "A fresh sandbox",
  thisMachine: false,
};

/** Every place, in the order of the choosers: the cloud, this machine, those online, the others. */
export function targetOptions(facts: TargetFacts): TargetOption[] {
  const machines = facts.runtimes
    .map((runtime) => ({
      option: machineOption(runtime, facts),
      isOnline: isOnline(runtime, facts.now),
    }))
    .toSorted(
      (one, other) =>
        Number(other.option.thisMachine) - Number(one.option.thisMachine) ||
        Number(other.isOnline) - Number(one.isOnline) ||
        one.option.name.localeCompare(other.option.name),
    )
    .map(({ option }) => option);
  return facts.cloud ? [CLOUD, ...machines] : machines;
}

function machineOption(runtime: RuntimeRow, facts: TargetFacts): TargetOption {
  const { runtimeId, accepting, lastSeenAt } = runtime;
  const thisMachine = Boolean(facts.thisRuntimeId) && facts.thisRuntimeId === runtimeId;
  const machine = {
    key: runtimeId,
    kind: "runtime" as const,
    name: thisMachine ? thisMachineName(facts.platform) : runtime.name,
    thisMachine,
    runtime,
  };
  if (!accepting) return { ...machine, state: "paused", detail: "Paused" };
  // This machine is there, however long ago it last checked in.
  if (thisMachine || isOnline(runtime, facts.now)) {
    return { ...machine, state: "ready", detail: "Accepting runs" };
  }
  const detail = lastSeenAt ? `Offline since ${sinceLabel(lastSeenAt, facts.now)}` : "Offline";
  return { ...machine, state: "offline", detail };
}

export function defaultTarget(options: readonly TargetOption[]): TargetOption | undefined {
  return (
    options.find(({ thisMachine, state }) => thisMachine && state === "ready") ??
    options.find(({ kind }) => kind === "cloud") ??
    options.find(({ state }) => state === "ready") ??
    options[0]
  );
}

/** "a moment", "5m", "2h", "3d". */
function sinceLabel(instant: string, now: number): string {
  const minutes = Math.floor(Math.max(0, now - Date.parse(instant)) / MINUTE);
  if (minutes < 1) return "a moment";
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`;
}

const thisMachineName = (platform: string | undefined): string =>
  platform === "darwin" ? "This Mac" : "This computer";

/** What happens when a run first comes to a machine. */
export function approvalNote(target: TargetOption | undefined): string | undefined {
  if (target?.kind !== "runtime") return undefined;
  return target.thisMachine
    ? "The first run of each repository and agent here asks you to approve it once, in a dialog on this machine. Change its default mode in Settings, under This Mac."
    : `The first run of each repository and agent on ${target.name} asks you to approve it once, in a dialog on that machine. Change its default mode in the app's Settings there.`;
}
