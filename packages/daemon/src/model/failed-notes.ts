import { ModelRefusal } from "@quillmere/backend/model/model-refusal.ts";
import type { UnreadSessions } from "@quillmere/schema/procedures/machine/notes.ts";

const DAY_MS = 24 * 60 * 60_000;
/** No useful answer, or too long a question. */
const OF_SESSION = [200, 413];
/** The words of a session may be refused, but so is all that an account without money asks. */
const OF_SESSION_OR_ACCOUNT = [400, 422];
/** In a row, before it is likelier that the model or its account is at fault. */
const MOST_IN_ROW = 3;

type Session = UnreadSessions["sessions"][number];

/**
 * The sessions whose notes failed. They wait a day longer after each failure, since every try may cost
 * something, and hold up no others; none is ever given up.
 */
export class FailedNotes {
  readonly #now: () => number;
  readonly #failures = new Map<string, { at: number; times: number }>();
  #inRow = 0;
  /** Since the last note that was written: the account may be what is refused. */
  #refused: string[] = [];

  constructor(now: () => number) {
    this.#now = now;
  }

  get size(): number {
    return this.#failures.size;
  }

  /** Those that never failed come first. */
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
    const status = error instanceof ModelRefusal ? error.status : undefined;
    const mayBeAccount = status !== undefined && OF_SESSION_OR_ACCOUNT.includes(status);
    const isOfSession = status !== undefined && OF_SESSION.includes(status);
    if (status !== undefined && !mayBeAccount && !isOfSession) return false;
    const place = placeOf(session);
    const times = (this.#failures.get(place)?.times ?? 0) + 1;
    this.#failures.set(place, { at: this.#now(), times });
    if (mayBeAccount) this.#refused.push(place);
    this.#inRow += 1;
    return status !== undefined && this.#inRow < MOST_IN_ROW;
  }

  remove(session: Session): void {
    this.#failures.delete(placeOf(session));
    this.#refused = [];
    this.#inRow = 0;
  }

  /** Forgets refusals after which no note was written. Answers whether there were any. */
  endRound(): boolean {
    this.#inRow = 0;
    const refused = this.#refused.splice(0);
    for (const place of refused) this.#failures.delete(place);
    return refused.length > 0;
  }
}

export function placeOf({ version, sessionId }: Session): string {
  return `${version} ${sessionId}`;
}
