import type { TeammatePresence } from "@quillmere/schema/teammate-state.ts";
import { Refusal, type TestDaemon } from "../cli/test-daemon.ts";

export const SESSION = "0d1a3a2e-0000-4000-8000-000000000001";
export const BEN = "0d1a3a2e-0000-4000-8000-0000000000be";

const AT = "2026-12-31T07:29:17.761Z";

/** For tests: Ben's computer, on which one session runs, as the daemon hears of it. */
export class TestTeammate {
  state: TeammatePresence = "live";
  canSteer = true;
  activity: string | undefined = "thinking";
  /** How the daemon's watch says that it is over: "ended", "dropped". */
  ended: string | undefined;
  isWatched = false;
  #count = 0;
  readonly #events: { id: string; type: string; payload: unknown }[] = [];

  constructor(daemon: TestDaemon) {
    daemon.answers = {
      live: () => ({ sessions: [this.#row()], joinable: true, me: "ana" }),
      map: () => ({
        people: [
          { principalId: BEN, name: "Ben" },
          { principalId: "x", name: null },
        ],
      }),
      join: () => {
        if (this.state !== "live") throw new Refusal("offline", "None of Ben's devices is online.");
        this.isWatched = true;
        return { canSteer: this.canSteer, title: "Tides" };
      },
      watching: ({ after }) => ({ watches: [this.#watch(Number(after))] }),
      steer: () => ({ messageId: "m1" }),
      leave: () => {
        this.isWatched = false;
      },
    };
  }

  /** Something happens in the session. */
  happens(type: string, payload: unknown = {}): void {
    this.#count += 1;
    const id = `01MB5G1KY1${String(this.#count).padStart(16, "0")}`;
    this.#events.push({ id, type: `quillmere.session.${type}`, payload });
  }

  says(text: string): void {
    this.happens("message_posted", { messageId: text, role: "assistant", text });
  }

  /** The watch begins anew without the events up to here. */
  forget(count: number): void {
    this.#events.splice(0, count);
  }

  #row() {
    const session = { sessionId: SESSION, person: { id: BEN, name: "Ben" }, harness: "codex" };
    return { ...session, startedAt: AT, status: "running", state: this.state, heardAt: AT };
  }

  #watch(after: number) {
    if (!this.isWatched) throw new Refusal("not_found");
    const events = this.#events.map((event) => ({
      ...event,
      actor: { id: BEN, kind: "agent" },
      occurredAt: AT,
    }));
    return {
      total: events.length,
      events: events.slice(after),
      canSteer: this.canSteer,
      title: null,
      activity: { status: this.activity ? { state: this.activity } : null, draft: null },
      ended: this.ended,
    };
  }
}
