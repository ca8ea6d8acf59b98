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

/** They say how something stands. Made twice they change nothing, and after another one the same is new. */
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
  /** By what they are about: the latest choice that is on its way. */
  const choices = new Map<string, Promise<unknown>>();

  /** A backend may take writes in another order than they were sent, and what was chosen last has to come last. */
  function choose(input: unknown, send: () => Promise<unknown>): Promise<unknown> {
    const thing = thingOf(input);
    const earlier = choices.get(thing);
    const sent = throughOutage(async () => {
      await earlier?.catch(() => {});
      return send();
    }, clock).finally(() => {
      if (choices.get(thing) === sent) choices.delete(thing);
    });
    choices.set(thing, sent);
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
      const send = () => client.mutate(path, input, { requestId });
      if (CHOICE.test(path)) return choose(input, send);
      try {
        return await throughOutage(send, clock);
      } catch (error) {
        const isRepeatable = procedureErrorCode(error) === null && !OF_THE_MOMENT.has(path);
        if (isRepeatable) unanswered.set(write, { requestId, at: now() });
        throw error;
      }
    },
  };
}

/** What a choice is about. Those without an id are few. */
function thingOf(input: unknown): string {
  const { entityId, sessionId, id, keys }: Record<string, unknown> = Object(input);
  return JSON.stringify([entityId ?? sessionId ?? id ?? keys]);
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
