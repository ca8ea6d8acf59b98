import { ModelRefusal } from "@quillmere/backend/model/model-refusal.ts";
import type { UnreadSessions } from "@quillmere/schema/procedures/machine/notes.ts";

const DAY_MS = 24 * 60 * 60_000;
/** After so many failures in a row the model or its account is likelier at fault than the sessions. */
const MOST_IN_ROW = 3;

type Session = UnreadSessions["sessions"][number];

/**
 * The sessions whose notes failed. They wait a day longer after each failure, since every try may cost
 * something, and hold up no others; none is ever given up.
 */
export class FailedNotes {
  readonly #now: () => number;
  readonly #failures = new Map<string, { at: number; times: number }>();
  /** A note was written in this round. The next two fields are about this round, too. */
  #hasWritten = false;
  #inRow = 0;
  /** Since the last note that was written. */
  #refused: { place: string; refusal: ModelRefusal }[] = [];

  constructor(now: () => number) {
    this.#now = now;
  }

  get size(): number {
    return this.#failures.size;
  }

  /** The next session to write a note of. Those that never failed come first. */
  next(sessions: readonly Session[]): Session | undefined {
    const failureOf = (session: Session) => this.#failures.get(placeOf(session));
    const isDue = (session: Session) => {
      const { at, times } = failureOf(session) ?? { at: 0, times: 0 };
      return Math.abs(this.#now() - at) >= times * DAY_MS;
    };
    return sessions.find((session) => !failureOf(session)) ?? sessions.find(isDue);
  }

  /** Answers whether other sessions may fare better now. */
  add(session: Session, error: unknown): boolean {
    const fault = error instanceof ModelRefusal ? faultOf(error.status) : "unknown";
    if (fault === "service") return false;
    const place = placeOf(session);
    const times = (this.#failures.get(place)?.times ?? 0) + 1;
    this.#failures.set(place, { at: this.#now(), times });
    if (fault === "either" && error instanceof ModelRefusal) {
      this.#refused.push({ place, refusal: error });
    }
    this.#inRow += 1;
    return fault !== "unknown" && this.#inRow < MOST_IN_ROW;
  }

  noteWritten(session: Session): void {
    this.#failures.delete(placeOf(session));
    this.#hasWritten = true;
    this.#refused = [];
    this.#inRow = 0;
  }

  /**
   * Where no note was written, refused sessions need not wait, and only come after all others. Answers
   * the last refusal.
   */
  endRound(): ModelRefusal | undefined {
    const refused = this.#refused.splice(0);
    if (!this.#hasWritten) {
      for (const { place } of refused) this.#failures.set(place, { at: this.#now(), times: 0 });
    }
    this.#hasWritten = false;
    this.#inRow = 0;
    return refused.at(-1)?.refusal;
  }
}

/**
 * Who a refusal is about. A service may stumble over the words of one session, but an account without
 * money is refused in the same way: it shows in whether others pass.
 */
function faultOf(status: number): "session" | "service" | "either" {
  if (status === 200 || status === 413) return "session";
  return status === 400 || status === 422 || status >= 500 ? "either" : "service";
}

export function placeOf({ version, sessionId }: Session): string {
  return `${version} ${sessionId}`;
}
