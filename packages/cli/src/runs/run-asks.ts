import type { PermissionResolvedPayload } from "@quillmere/schema/events/runs.ts";
import type { ToolAnswer, ToolAsk } from "./claude-agent.ts";
import type { RunActivity } from "./run-activity.ts";
import type { RunLog } from "./run-log.ts";
import type { RunOrder } from "./run-order.ts";
import { askId, closingOption, DECIDE, isQuestion, shownAsk, toolAnswer } from "./tool-asks.ts";

export interface RunAsksOptions {
  order: RunOrder;
  log: RunLog;
  activity: RunActivity;
  answerAgent: (ask: ToolAsk, answer: ToolAnswer) => void;
}

/** What the agent asks of people: whether it may use a tool, questions, and its plan. */
export class RunAsks {
  readonly #options: RunAsksOptions;
  /** Those that nobody has answered yet, by `askId`. */
  readonly #open = new Map<string, ToolAsk>();

  constructor(options: RunAsksOptions) {
    this.#options = options;
  }

  get areOpen(): boolean {
    return this.#open.size > 0;
  }

  /** Puts it to the people of the session. */
  async ask(ask: ToolAsk): Promise<void> {
    const { order, log, activity, answerAgent } = this.#options;
    const { sessionId, harness, questions } = order.request;
    if (isQuestion(ask) && questions === "decide") {
      answerAgent(ask, DECIDE);
      return;
    }
    const id = askId(ask);
    this.#open.set(id, ask);
    const shown = { sessionId, runId: log.runId, harness, ...shownAsk(ask) };
    await log.append("quillmere.session.permission_requested", shown, `ask:${id}`);
    await activity.show({ state: "waiting" });
  }

  /** The agent took it back: closed, so that nobody is asked for it any more. */
  async takeBack(agentsId: string): Promise<void> {
    const ask = [...this.#open.values()].find(({ request_id }) => request_id === agentsId);
    if (!ask) return;
    const requestId = askId(ask);
    this.#open.delete(requestId);
    const { order, log } = this.#options;
    const { sessionId } = order.request;
    const closed = { sessionId, requestId, optionId: closingOption(ask) };
    await log.append("quillmere.session.permission_resolved", closed, `closed:${requestId}`);
  }

  /** Brings a person's answer to the agent. */
  answer(answer: PermissionResolvedPayload): void {
    const { requestId, optionId } = answer;
    const ask = this.#open.get(requestId);
    if (!ask) return;
    this.#open.delete(requestId);
    const { order, log, activity, answerAgent } = this.#options;
    const { request, mode } = order;
    answerAgent(ask, toolAnswer(ask, answer, mode));
    // A run that began with a plan goes on in the mode that it was meant for.
    if (optionId === "approve" && request.planFirst) {
      void log.noteMode({ mode }, `approved:${requestId}`);
    }
    void activity.show({ state: "thinking" });
  }
}
