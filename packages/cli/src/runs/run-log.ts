import { setTimeout as sleep } from "node:timers/promises";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { writeFailure } from "@quillmere/daemon/write-failure.ts";
import type { EventType, PayloadOf } from "@quillmere/schema/events/types.ts";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import { machineAt, runEvent } from "../runtime/run-place.ts";
import { isOrdered, type RunOrder } from "./run-order.ts";

const LONGEST_WAIT_MS = 30_000;
/** A backend that is away for longer has taken the run for dead. */
const MOST_TRIES = 60;

/** The session's log, as a run writes it: in order, and until the backend has it. */
export class RunLog {
  readonly #order: RunOrder;
  readonly #env: Environment;
  readonly #now: () => number;
  #last: Promise<void> = Promise.resolve();

  constructor(order: RunOrder, env: Environment, now: () => number) {
    this.#order = order;
    this.#env = env;
    this.#now = now;
  }

  append<Type extends EventType>(
    type: Type,
    payload: Omit<PayloadOf<Type>, "workspaceId"> & { sessionId: string },
    key: string,
  ): Promise<void> {
    const event = runEvent(this.#order.place, type, payload, { key, now: this.#now() });
    this.#last = this.#last.then(() => this.#send(event));
    return this.#last;
  }

  async #send(event: NewEvent): Promise<void> {
    for (let tries = 1, waitMs = 500; tries <= MOST_TRIES; tries += 1) {
      if (!isOrdered(this.#order, this.#env)) return;
      try {
        const client = machineAt(this.#order.place, this.#env);
        await client.mutate("log.append", { events: [event], from: "runtime" });
        return;
      } catch (error) {
        if (writeFailure(error) === "refused") return;
        await sleep(waitMs);
        waitMs = Math.min(waitMs * 2, LONGEST_WAIT_MS);
      }
    }
  }
}
