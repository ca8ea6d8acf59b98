import { setTimeout as sleep } from "node:timers/promises";

/** What goes wrong with a request. */
export interface Fault {
  /** A part of the request's address, such as "docs.create"; left out, it hits every request. */
  on?: string;
  /** How often; left out, until `clear`. */
  times?: number;
  /** Does the work, but answers later. */
  delayMs?: number;
  /** Called when the work is done; the answer waits for it. */
  hold?(): Promise<unknown>;
  /** Refuses with this status, before any work is done. */
  status?: number;
  /** Does the work and cuts the connection in place of answering. */
  drop?: boolean;
}

/** Makes the service behave as badly as the network does. */
export class Faults {
  #planned: Fault[] = [];

  add(fault: Fault): void {
    this.#planned.push({ ...fault });
  }

  clear(): void {
    this.#planned = [];
  }

  /** Answers nothing when the answer must get lost. */
  async spoil(url: string, answer: () => Promise<Response>): Promise<Response | undefined> {
    const { status, delayMs, hold, drop } = this.#take(url) ?? {};
    const response = status ? new Response("{}", { status }) : await answer();
    if (delayMs) await sleep(delayMs, undefined, { ref: false });
    await hold?.();
    return drop ? undefined : response;
  }

  #take(url: string): Fault | undefined {
    const fault = this.#planned.find(({ on = "", times = 1 }) => times > 0 && url.includes(on));
    if (fault?.times) fault.times -= 1;
    return fault;
  }
}
