import { hash, randomUUID } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { signInFailure } from "@quillmere/api-client/client-errors.ts";
import type { Contract, PathOf } from "@quillmere/schema/procedures/contract.ts";
import { procedureErrorCode } from "./procedure-error-code.ts";
import type { ProcedureClient } from "./shell-deps.ts";

/** So long another try counts as the same write. */
const REMEMBERED_MS = 10 * 60_000;
/** A shorter outage is never seen: what a person asks or sends meanwhile arrives when it is over. */
const OUTAGE_MS = 5_000;
const PAUSE_MS = 300;

/** What these do depends on what runs at that moment: pressed again, they mean something else. */
const OF_THE_MOMENT: ReadonlySet<string> = new Set<PathOf<Contract, "mutation">>([
  "terminal.interrupt",
]);

/** They say how something stands: twice they change nothing, and after another choice the same one is new. */
const CHOICE =
  /\.(archive|assign|grantAccess|mark\w*|prioritize|rename|revokeAccess|set[A-Z]\w*|update)$/;

interface Clock {
  now(): number;
  sleep(ms: number): Promise<unknown>;
}

const CLOCK: Clock = { now: Date.now, sleep: wait };

/**
 * A write whose answer never came keeps its id when it is sent again, by itself or by the person: a
 * backend that had carried it out gives its first answer, and nothing is done twice.
 */
export function withSteadyWrites(client: ProcedureClient, clock: Clock = CLOCK): ProcedureClient {
  const { now } = clock;
  const unanswered = new Map<string, { requestId: string; at: number }>();
  /** By path: settles when no outage holds up a write that was made by then. */
  const heldUp = new Map<string, Promise<void>>();

  /** Overtakes none of its kind that an outage holds up: what the person chose last comes last. */
  function sendInTurn(path: string, send: () => Promise<unknown>): Promise<unknown> {
    const earlier = heldUp.get(path);
    const sent = throughOutage(async () => {
      await earlier;
      return send().catch((error: unknown) => {
        heldUp.set(path, settled([heldUp.get(path), sent]));
        throw error;
      });
    }, clock);
    return sent;
  }

  return {
    query: (path, input) => client.query(path, input),
    async mutate(path, input) {
      const write = hash("sha256", JSON.stringify([path, input]));
      const last = unanswered.get(write);
      const isAgain = last !== undefined && now() - last.at < REMEMBERED_MS;
      const requestId = isAgain ? last.requestId : randomUUID();
      unanswered.delete(write);
      try {
        return await sendInTurn(path, () => client.mutate(path, input, { requestId }));
      } catch (error) {
        const mayRepeat = !OF_THE_MOMENT.has(path) && !CHOICE.test(path);
        const isUnanswered = procedureErrorCode(error) === null;
        if (isUnanswered && mayRepeat) unanswered.set(write, { requestId, at: now() });
        throw error;
      }
    },
  };
}

async function settled(work: (Promise<unknown> | undefined)[]): Promise<void> {
  await Promise.allSettled(work);
}

/** Asks again while nothing answers. */
export async function throughOutage(
  ask: () => Promise<unknown>,
  { now, sleep }: Clock = CLOCK,
): Promise<unknown> {
  const outageEnds = now() + OUTAGE_MS;
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      if (!isOutage(error) || now() + PAUSE_MS > outageEnds) throw error;
      await sleep(PAUSE_MS);
    }
  }
}

/** Nothing answered, or only something on the way to the backend. */
function isOutage(error: unknown): boolean {
  return procedureErrorCode(error) === null && signInFailure(error) === "network";
}
