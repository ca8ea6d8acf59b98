import type { Environment } from "@quillmere/auth-client/environment.ts";
import { activityAfter } from "@quillmere/capture/activity.ts";
import type { MessageFact } from "@quillmere/capture/harness/fact.ts";
import type { AgentActivityStatus } from "@quillmere/schema/activity.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { machineAt } from "../runtime/run-place.ts";
import type { RunOrder } from "./run-order.ts";

/** Tells what the agent does at the moment. What cannot be told now is not worth a second try. */
export class RunActivity {
  readonly #order: RunOrder;
  /** Where the agent works. */
  readonly #folder: string;
  readonly #env: Environment;
  readonly #now: () => number;

  constructor(order: RunOrder, folder: string, env: Environment, now: () => number) {
    this.#order = order;
    this.#folder = folder;
    this.#env = env;
    this.#now = now;
  }

  /** The agent has begun to use a tool. */
  async showCall(call: SessionContentBlock): Promise<void> {
    const { sessionId, harness } = this.#order.request;
    const message: MessageFact = {
      kind: "message",
      session: sessionId,
      id: "",
      at: new Date(this.#now()).toISOString(),
      role: "assistant",
      text: "",
      blocks: [call],
    };
    const status = activityAfter([message], harness, this.#folder);
    if (status) await this.show(status);
  }

  async show({ state, tool }: Pick<AgentActivityStatus, "state" | "tool">): Promise<void> {
    const { place, request } = this.#order;
    const { sessionId, harness } = request;
    const since = new Date(this.#now()).toISOString();
    const status: AgentActivityStatus = { state, tool, since, source: "runtime", harness };
    await machineAt(place, this.#env)
      .mutate("capture.activity", { sessionId, status })
      .catch(() => undefined);
  }
}
