import { machine, machinesOf, saveMachine } from "../read-models/machines.ts";
import { notFound } from "../refusal.ts";
import { awaitRequest } from "../runs/await-request.ts";
import { pollRuntime } from "../runs/runtime-poll.ts";
import { docTexts } from "../sessions/docs.ts";
import type { Router } from "./router.ts";

export const runtimesRouter: Router = {
  main: {
    "runtimes.await": awaitRequest,
    "runtimes.docs": docTexts,
    "runtimes.mine": ({ sql, caller, machinesSeen }) =>
      machinesOf(sql, caller.principalId, machinesSeen),
  },
  writer: {
    "runtimes.poll": pollRuntime,
    "runtimes.register": ({ sql, caller, workspace, now }, record) => {
      const { principalId } = caller;
      const owner = machine(sql, record.runtimeId)?.principalId ?? principalId;
      if (owner !== principalId) throw notFound();
      saveMachine(sql, { ...record, principalId, workspaceId: workspace.workspaceId }, now);
      return null;
    },
  },
  after: {
    "runtimes.poll": ({ machinesSeen, now }, { runtimeId, accepting }) => {
      if (accepting !== undefined) machinesSeen.set(runtimeId, new Date(now).toISOString());
    },
  },
};
