import type { ProcedureCalls } from "@quillmere/api-client/procedure-calls.ts";
import { jsonBytes } from "@quillmere/backend/store/json-bytes.ts";
import type { Contract, MachineContract } from "@quillmere/schema/procedures/contract.ts";
import type { ThreadCalls } from "./thread-calls.ts";

export type StoreCalls = ProcedureCalls<Contract & MachineContract>;

/** A teammate who asks from their own computer. They see and do what their rights allow. */
export interface StoreGuest {
  principalId: string;
  name: string | null;
  /** The session whose agent they may steer. */
  steers?: string;
}

/** A store did not do what it was asked. */
export class StoreFailure extends Error {
  /** The store refused what was asked. Else something is wrong with the store. */
  readonly isRefusal: boolean;

  constructor(cause: Error) {
    super(cause.message, { cause });
    this.isRefusal = cause.name === "Refusal" || cause.name === "ZodError";
  }
}

/**
 * The procedures of the Local workspaces, for the daemon's other threads; null is Personal. Without
 * a guest this computer's person asks.
 */
export type LocalStores = (orgId: string | null, guest?: StoreGuest) => StoreCalls;

export function localStores(daemon: () => ThreadCalls): LocalStores {
  return (orgId, guest) => {
    const perform = async (path: string, input: unknown = {}) => {
      const answer = daemon().call<string>("perform", orgId, path, jsonBytes(input), guest);
      return JSON.parse(
        await answer.catch((cause) => {
          throw new StoreFailure(cause);
        }),
      );
    };
    return { query: perform, mutate: perform };
  };
}
