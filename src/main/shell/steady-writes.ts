import { hash, randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { signInFailure } from "@quillmere/api-client/client-errors.ts";
import type { Contract, PathOf } from "@quillmere/schema/procedures/contract.ts";
import { procedureErrorCode } from "./procedure-error-code.ts";
import type { ProcedureClient } from "./shell-deps.ts";

/** So long another try counts as the same write. */
const REMEMBERED_MS = 10 * 60_000;
/** A shorter outage is never seen: what a person sends meanwhile arrives when it is over. */
const OUTAGE_MS = 5_000;
const PAUSE_MS = 300;

/** What these do depends on what runs at that moment: pressed again, they mean something else. */
const OF_THE_MOMENT: ReadonlySet<string> = new Set<PathOf<Contract, "mutation">>([
  "terminal.interrupt",
]);

interface Clock {
  now(): number;
  sleep(ms: number): Promise<unknown>;
}

/**
 * A write whose answer never came keeps its id when it is sent again, by itself or by the person: a
 * backend that had carried it out gives its first answer, and nothing is done twice.
 */
export function withSteadyWrites(
  client: ProcedureClient,
  { now, sleep }: Clock = { now: Date.now, sleep: wait },
): ProcedureClient {
  const unanswered = new Map<string, { requestId: string; at: number }>();

  const send = async (path: string, input: unknown, requestId: string): Promise<unknown> => {
    const outageEnds = now() + OUTAGE_MS;
    for (;;) {
      try {
        return await client.mutate(path, input, { requestId });
      } catch (error) {
        if (!isOutage(error) || now() + PAUSE_MS > outageEnds) throw error;
        await sleep(PAUSE_MS);
      }
    }
  };

  return {
    query: (path, input) => client.query(path, input),
    async mutate(path, input) {
      const write = hash("sha256", JSON.stringify([path, input]));
      const last = unanswered.get(write);
      const isAgain = last !== undefined && now() - last.at < REMEMBERED_MS;
      const requestId = isAgain ? last.requestId : randomUUID();
      unanswered.delete(write);
      try {
        return await send(path, input, requestId);
      } catch (error) {
        const isRepeatable = procedureErrorCode(error) === null && !OF_THE_MOMENT.has(path);
        if (isRepeatable) unanswered.set(write, { requestId, at: now() });
        throw error;
      }
    },
  };
}

/** Nothing answered, or only something on the way to the backend. */
function isOutage(error: unknown): boolean {
  return procedureErrorCode(error) === null && signInFailure(error) === "network";
}
