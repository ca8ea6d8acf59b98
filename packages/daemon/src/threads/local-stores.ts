import type { ProcedureCalls } from "@quillmere/api-client/procedure-calls.ts";
import type { Contract, MachineContract } from "@quillmere/schema/procedures/contract.ts";
import type { ThreadCalls } from "./thread-calls.ts";

export type StoreCalls = ProcedureCalls<Contract & MachineContract>;

/** The procedures of the Local workspaces, for the daemon's other threads; null is Personal. */
export type LocalStores = (orgId: string | null) => StoreCalls;

export function localStores(daemon: () => ThreadCalls): LocalStores {
  return (orgId) => {
    const perform = (path: string, input?: unknown) => daemon().call("perform", orgId, path, input);
    return { query: perform, mutate: perform };
  };
}
