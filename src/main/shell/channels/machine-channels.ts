import type { MachineStatus } from "@quillmere/schema/bridge/machine.ts";
import { z } from "zod";
import { IPC } from "../../../shared/channels.ts";
import { sharedRun } from "./shared-run.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import type { TrustedChannels } from "./trusted-channels.ts";

const Approval = z.object({ repository: z.string(), harness: z.string() });
const ApprovedMode = Approval.extend({ mode: z.string() });
const Owner = z.string().min(1).max(200);

/** This computer as a place that takes runs, and the writes that other accounts left on it. */
export function wireMachineChannels(
  channels: TrustedChannels,
  { outbox, runtime }: ShellIpcDeps,
): void {
  const setUp = sharedRun<MachineStatus>();
  channels.answer(IPC.runtimeThisMachine, () => runtime.thisMachine());
  channels.answer(IPC.runtimeStatus, () => runtime.status());
  channels.answer(IPC.runtimeSetAccepting, async (accepting) => {
    if (typeof accepting !== "boolean") throw new Error("Say whether this machine takes runs.");
    await runtime.setAccepting(accepting);
    return runtime.status();
  });
  channels.answer(IPC.runtimeSetUpForMe, async () => {
    await runtime.setUpForMe();
    return runtime.status();
  });
  channels.answer(IPC.runtimeSetUp, () => setUp(() => runtime.setUp()));
  channels.answer(IPC.runtimeHarnesses, () => runtime.harnesses());
  channels.answer(IPC.runtimeAskAgain, (sessionId) =>
    runtime.askAgain(checked(z.string(), sessionId, "Name the session.")),
  );
  channels.answer(IPC.runtimeApprovals, () => runtime.approvals());
  channels.answer(IPC.runtimeRevoke, (approval) =>
    runtime.revoke(checked(Approval, approval, "Name the repository and agent to revoke.")),
  );
  channels.answer(IPC.runtimeSetMode, (approval) =>
    runtime.setMode(checked(ApprovedMode, approval, "Name the repository, agent and mode.")),
  );

  channels.answer(IPC.outboxParked, () => outbox.parked());
  channels.answer(IPC.outboxSendAsMe, (owner) =>
    outbox.sendAsMe(checked(Owner, owner, "Name the account.")),
  );
  channels.answer(IPC.outboxDiscard, (owner) =>
    outbox.discard(checked(Owner, owner, "Name the account.")),
  );
  channels.answer(IPC.outboxRefused, () => outbox.refused());
  channels.answer(IPC.outboxRetryRefused, () => outbox.retryRefused());
  channels.answer(IPC.outboxDiscardRefused, () => outbox.discardRefused());
}

function checked<Schema extends z.ZodType>(
  schema: Schema,
  argument: unknown,
  refusal: string,
): z.output<Schema> {
  const read = schema.safeParse(argument);
  if (!read.success) throw new Error(refusal);
  return read.data;
}
