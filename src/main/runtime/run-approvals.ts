import type { Dialogs } from "@quillmere/desktop-host/host.ts";
import {
  RuntimeApproval,
  type RuntimeStatusRecord,
  type WaitingRun,
} from "@quillmere/schema/bridge/machine.ts";
import { harnessHasMode, isSkipMode, modesOf } from "@quillmere/schema/permission-modes.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { complain } from "../log.ts";
import { ALLOW, approvalPrompt, DECLINE } from "./approval-prompt.ts";
import type { RuntimeCommand } from "./runtime-command.ts";

export interface RunApprovalsOptions {
  command: Pick<RuntimeCommand, "run" | "readList">;
  record: () => RuntimeStatusRecord | undefined;
  ask: Dialogs["ask"];
  showAsked: Dialogs["bringForward"];
  openSession: (sessionId: string) => void;
}

type ApprovedAgent = Pick<RuntimeApproval, "repository" | "harness">;

const REPOSITORY = /^[^/\s]+\/[^/\s]+$/;
const HARNESS = /^[a-z][a-z0-9-]{0,40}$/;

/** What may run on this computer: the person is asked once for each run that waits for a yes. */
export class RunApprovals {
  readonly #options: RunApprovalsOptions;
  /** The requests put to the person since the app started. */
  readonly #asked = new Set<string>();
  /** The run that the open dialog is about, and when that has had its effect. */
  #asking: { run: WaitingRun; dialog: AbortController; over: Promise<void> } | undefined;

  constructor(options: RunApprovalsOptions) {
    this.#options = options;
  }

  /** Closes the dialog when its run was answered elsewhere: in a terminal, say. */
  closeSettled(): void {
    const record = this.#options.record();
    // A runtime that could not look does not know which runs wait.
    if (!this.#asking || !record || record.lastError !== null) return;
    const { run, dialog } = this.#asking;
    if (!record.awaiting.some(({ requestId }) => requestId === run.requestId)) dialog.abort();
  }

  /** With `again`, also a run that the person left waiting: that of the named session, else the first. */
  async promptNext({ again = false, of }: { again?: boolean; of?: string } = {}): Promise<void> {
    const asking = this.#asking;
    if (asking && (!again || of === undefined || of === asking.run.sessionId)) {
      if (again) this.#options.showAsked();
      return;
    }
    const record = this.#options.record();
    const run = record?.awaiting.find(
      ({ requestId, sessionId }) =>
        (again || !this.#asked.has(requestId)) && (of === undefined || of === sessionId),
    );
    if (!record || !run) return;
    // The person wants to answer another one first.
    asking?.dialog.abort();
    await asking?.over;
    if (this.#asking) return;
    const dialog = new AbortController();
    const over = this.#ask(run, record.name, dialog.signal).finally(() => {
      this.#asking = undefined;
    });
    this.#asking = { run, dialog, over };
    await over;
  }

  async #ask(run: WaitingRun, machine: string, signal: AbortSignal): Promise<void> {
    this.#asked.add(run.requestId);
    try {
      const answer = await this.#options.ask({ ...approvalPrompt(run, machine), signal });
      // Should it wait again, the person has not answered yet.
      if (signal.aborted) this.#asked.delete(run.requestId);
      if (answer === ALLOW) await this.#allow(run);
      if (answer === DECLINE)
        await this.#options.command.run(["runtime", "decline", run.sessionId]);
    } catch (error) {
      complain(`[runtime] approval failed: ${messageOf(error)}`);
    }
  }

  approvals(): Promise<RuntimeApproval[]> {
    return this.#options.command.readList(["runtime", "approvals", "--json"], RuntimeApproval);
  }

  async revoke({ repository, harness }: ApprovedAgent): Promise<RuntimeApproval[]> {
    checkAgent({ repository, harness });
    await this.#options.command.run(["runtime", "revoke", repository, "--harness", harness]);
    return this.approvals();
  }

  /** Changes what an approved repository's runs start in. A skip mode is allowed run by run only. */
  async setMode({
    repository,
    harness,
    mode,
  }: ApprovedAgent & { mode: string }): Promise<RuntimeApproval[]> {
    checkAgent({ repository, harness });
    if (!harnessHasMode(harness, mode)) throw new Error("That agent has no such mode.");
    if (isSkipMode(harness, mode)) {
      throw new Error("A mode that skips permission checks cannot be a default.");
    }
    const isApproved = (await this.approvals()).some(
      (kept) => kept.harness === harness && kept.repository === repository.toLowerCase(),
    );
    if (!isApproved) throw new Error("That repository has not been approved here yet.");
    await this.#approve({ repository, harness }, ["--mode", mode]);
    return this.approvals();
  }

  async #allow(run: WaitingRun): Promise<void> {
    if (!run.approved) await this.#approve(run, ["--mode", defaultModeOf(run)]);
    if (run.skips) await this.#approve(run, ["--run", run.requestId]);
    this.#options.openSession(run.sessionId);
  }

  #approve({ repository, harness }: ApprovedAgent, how: string[]): Promise<void> {
    const { command } = this.#options;
    return command.run(["runtime", "approve", repository, "--harness", harness, ...how]);
  }
}

/** The dialog allows a skip mode for one run: it never becomes the repository's default. */
function defaultModeOf({ harness, mode, defaultMode = mode }: WaitingRun): string {
  if (!isSkipMode(harness, defaultMode)) return defaultMode;
  return modesOf(harness)?.defaultMode ?? defaultMode;
}

function checkAgent({ repository, harness }: ApprovedAgent): void {
  if (!REPOSITORY.test(repository) || !HARNESS.test(harness)) {
    throw new Error("That is not an approval this machine keeps.");
  }
}
