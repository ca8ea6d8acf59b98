import { randomUUID } from "node:crypto";
import type { RunNoticeTone } from "@quillmere/schema/events/runs.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";
import { failureWords } from "./failure-words.ts";
import type { RunLog } from "./run-log.ts";
import type { RunOrder } from "./run-order.ts";

/** The most letters of a reason. */
const MOST_REASON = 800;

/** What people read in the session's thread about its run. */
export class RunNotices {
  readonly #sessionId: string;
  readonly #agentName: string;
  readonly #log: RunLog;
  /** People know that the agent's model does not answer. */
  #isTroubled = false;

  constructor({ request }: RunOrder, log: RunLog) {
    this.#sessionId = request.sessionId;
    this.#agentName = harnessById(request.harness)?.label ?? request.harness;
    this.#log = log;
  }

  tell(tone: RunNoticeTone, text: string): Promise<void> {
    const notice = { sessionId: this.#sessionId, runId: this.#log.runId, tone, text };
    return this.#log.append("quillmere.session.run_notice", notice, randomUUID());
  }

  /** The agent tries again by itself, some for hours: people hear of it at once, and once a turn. */
  async tellTrouble(words: string): Promise<void> {
    if (this.#isTroubled) return;
    this.#isTroubled = true;
    const reason = redacted(failureWords(words)).slice(0, MOST_REASON);
    const text = `${this.#agentName} gets no answer from its model and keeps trying`;
    // Some agents tell only the kind of failure.
    await this.tell("warn", /^\w*Error$/.test(reason) ? `${text}.` : `${text}: ${reason}`);
  }

  forgetTrouble(): void {
    this.#isTroubled = false;
  }

  tellModelStays(reason: string): Promise<void> {
    const text = `${this.#agentName} keeps its model: ${failureWords(reason)}`;
    return this.tell("warn", text.slice(0, MOST_REASON));
  }
}
