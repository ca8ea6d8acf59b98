import { hash, randomUUID } from "node:crypto";
import { procedureErrorCode } from "./procedure-error-code.ts";
import type { ProcedureClient } from "./shell-deps.ts";

/** So long another try counts as the same write. */
const REMEMBERED_MS = 10 * 60_000;

/**
 * A write whose answer never came keeps its id when the person tries again: a backend that had carried
 * it out gives its first answer, and nothing is done twice.
 */
export function withSteadyWrites(client: ProcedureClient, now: () => number): ProcedureClient {
  const unanswered = new Map<string, { requestId: string; at: number }>();
  return {
    query: (path, input) => client.query(path, input),
    async mutate(path, input) {
      const write = hash("sha256", JSON.stringify([path, input]));
      const last = unanswered.get(write);
      const isAgain = last !== undefined && now() - last.at < REMEMBERED_MS;
      const requestId = isAgain ? last.requestId : randomUUID();
      unanswered.delete(write);
      try {
        return await client.mutate(path, input, { requestId });
      } catch (error) {
        if (procedureErrorCode(error) === null) unanswered.set(write, { requestId, at: now() });
        throw error;
      }
    },
  };
}
