import { randomBytes } from "node:crypto";

const GOOD_FOR_MS = 60_000;

/** Opens streams, which cannot carry a bearer: each ticket admits one connection to one channel. */
export class Tickets<Admission = unknown> {
  readonly #issued = new Map<string, { admission: Admission; until: number }>();

  issue(admission: Admission, now: number): string {
    for (const [ticket, { until }] of this.#issued) if (until < now) this.#issued.delete(ticket);
    const ticket = randomBytes(32).toString("base64url");
    this.#issued.set(ticket, { admission, until: now + GOOD_FOR_MS });
    return ticket;
  }

  /** What the ticket admits to; nothing when it was used, is late or never was issued. */
  redeem(ticket: string, now: number): Admission | undefined {
    const issued = this.#issued.get(ticket);
    this.#issued.delete(ticket);
    return issued && issued.until >= now ? issued.admission : undefined;
  }
}
