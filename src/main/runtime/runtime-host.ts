import { setTimeout as pause } from "node:timers/promises";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { Dialogs, MenuItem } from "@quillmere/desktop-host/host.ts";
import {
  DetectedHarness,
  type MachineStatus,
  type RuntimeStatusRecord,
} from "@quillmere/schema/bridge/machine.ts";
import { complain } from "../log.ts";
import { type Child, childOf } from "../watchers/child.ts";
import { WatcherManager } from "../watchers/watcher-manager.ts";
import { machineStatus, type RuntimeView } from "./machine-status.ts";
import { RunApprovals } from "./run-approvals.ts";
import { RuntimeCommand, type RuntimeCommandOptions } from "./runtime-command.ts";
import { readRuntimeStatus, readThisMachine } from "./runtime-files.ts";
import { runtimeMenuItems } from "./runtime-menu.ts";

const RUNTIME = "runtime";
const POLL_MS = 5_000;

export interface RuntimeHostOptions extends RuntimeCommandOptions {
  env: Environment;
  /** Anything that is shown about the runtime may have changed. */
  onChange: () => void;
  ask: Dialogs["ask"];
  showAsked: Dialogs["bringForward"];
  copy: (text: string) => void;
  openSession: (sessionId: string) => void;
  now?: () => number;
}

/**
 * Hosts the tool's `runtime` command, which takes the runs that people send to this computer. Runs
 * that it has started go on without it.
 */
export class RuntimeHost {
  readonly runApprovals: RunApprovals;
  readonly #options: RuntimeHostOptions;
  readonly #command: RuntimeCommand;
  readonly #manager: WatcherManager;
  /** Runs from `start` to `stop`. */
  #poll: NodeJS.Timeout | undefined;
  #record: RuntimeStatusRecord | undefined;
  #blockedBy: { pid: number } | undefined;
  #runtimePid: number | undefined;

  constructor(options: RuntimeHostOptions) {
    this.#options = options;
    this.#command = new RuntimeCommand(options);
    this.#manager = new WatcherManager({
      spawn: () => this.#startRuntime(),
      onChange: options.onChange,
    });
    this.runApprovals = new RunApprovals({
      command: this.#command,
      record: () => this.#record,
      ask: options.ask,
      showAsked: options.showAsked,
      openSession: options.openSession,
    });
  }

  start(): void {
    this.#manager.setRepos([RUNTIME]);
    this.refresh();
    this.#poll ??= setInterval(() => this.refresh(), POLL_MS).unref();
  }

  stop(): Promise<void> {
    clearInterval(this.#poll);
    this.#poll = undefined;
    return this.#manager.stopAll();
  }

  /** Only for a runtime that was started, and not if it is stopped meanwhile. */
  async restart(): Promise<void> {
    if (!this.#poll) return;
    await this.#manager.stopAll();
    if (!this.#poll) return;
    this.#blockedBy = undefined;
    this.#manager.setRepos([RUNTIME]);
    this.refresh();
    this.#options.onChange();
  }

  /** Starts the runtime anew and waits until it has told how this computer stands. */
  async setUp({ waitMs = 20_000, stepMs = 500 } = {}): Promise<MachineStatus> {
    const { now = Date.now } = this.#options;
    const since = now();
    if (this.#poll) await this.restart();
    else this.start();
    while (now() < since + waitMs) {
      this.refresh();
      const isSettled = this.#view.child === "failed" || this.#blockedBy !== undefined;
      if (isSettled || this.#hasReported(since)) break;
      await pause(stepMs);
    }
    return this.machineStatus();
  }

  /** Reads the status file and puts the next waiting run to the person. */
  refresh(): void {
    const record = readRuntimeStatus(this.#options.env);
    if (JSON.stringify(record) !== JSON.stringify(this.#record)) {
      this.#record = record;
      this.#options.onChange();
    }
    this.runApprovals.closeSettled();
    void this.runApprovals.promptNext();
  }

  /** Nothing while the runtime does not run or has not reported. */
  isAccepting(): boolean | undefined {
    return this.#view.child === "running" ? this.#record?.accepting : undefined;
  }

  startedSessionIds(): string[] {
    return (this.#record?.started ?? []).map(({ sessionId }) => sessionId);
  }

  async setAccepting(accepting: boolean): Promise<void> {
    await this.#command.run([RUNTIME, accepting ? "--resume" : "--pause"]);
    this.#amendRecord({ accepting });
  }

  /** Registers this computer to whoever is signed in now. */
  async setUpForMe(): Promise<void> {
    await this.#command.run([RUNTIME, "reset"]);
    this.#amendRecord({ conflict: null, lastError: null });
  }

  machineStatus(): MachineStatus {
    return machineStatus(this.#view, readThisMachine(this.#options.env));
  }

  /** The agents as they are now, or as the runtime last reported them. */
  async harnesses(): Promise<DetectedHarness[]> {
    try {
      return await this.#command.readList([RUNTIME, "harnesses", "--json"], DetectedHarness);
    } catch {
      return this.machineStatus().harnesses;
    }
  }

  menuItems(): MenuItem[] {
    return runtimeMenuItems(this.#view, {
      setAccepting: (accepting) => {
        this.setAccepting(accepting).catch((error) => complain(`[runtime] ${error.message}`));
      },
      promptAgain: () => void this.runApprovals.promptNext({ again: true }),
      copy: this.#options.copy,
    });
  }

  get #view(): RuntimeView {
    const child = this.#manager.states().get(RUNTIME);
    return { child, record: this.#record, blockedBy: this.#blockedBy };
  }

  #startRuntime(): Child {
    const runtime = this.#command.start([RUNTIME]);
    this.#runtimePid = runtime.pid;
    const note = (blockedBy: { pid: number } | undefined) => {
      // The last words of a runtime may come when the next one runs.
      if (runtime.pid === this.#runtimePid) this.#noteBlocked(blockedBy);
    };
    runtime.stdout.on("data", () => note(undefined));
    runtime.stderr.on("data", (chunk) => {
      const pid = alreadyRunningPid(chunk);
      if (pid !== undefined) note({ pid });
    });
    return childOf(runtime);
  }

  #noteBlocked(blockedBy: { pid: number } | undefined): void {
    if (blockedBy?.pid === this.#blockedBy?.pid) return;
    this.#blockedBy = blockedBy;
    this.#options.onChange();
  }

  /** Until the runtime writes its file anew, this is what it will say. */
  #amendRecord(change: Partial<RuntimeStatusRecord>): void {
    if (!this.#record) return;
    this.#record = { ...this.#record, ...change };
    this.#options.onChange();
  }

  #hasReported(since: number): boolean {
    const record = this.#record;
    if (!record || this.#view.child !== "running") return false;
    if (!record.accepting || record.conflict) return true;
    return Date.parse(record.lastPollAt ?? "") >= since - 1_000;
  }
}

/** The tool runs one runtime on a computer, and names the process of the other one. */
function alreadyRunningPid(text: string): number | undefined {
  const pid = /runtime is already running \(pid (\d+)\)/.exec(text)?.[1];
  return pid === undefined ? undefined : Number(pid);
}
