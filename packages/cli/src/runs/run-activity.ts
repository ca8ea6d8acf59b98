import { hostname } from "node:os";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { activityAfter } from "@quillmere/capture/activity.ts";
import type { MessageFact } from "@quillmere/capture/harness/fact.ts";
import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { AgentActivityStatus } from "@quillmere/schema/activity.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { machineAt } from "../runtime/run-place.ts";
import { copiesOf } from "./run-copies.ts";
import type { RunOrder } from "./run-order.ts";

const BEAT_MS = 30_000;

/** Tells what the agent does at the moment. What cannot be told now is not worth a second try. */
export class RunActivity {
  readonly #order: RunOrder;
  /** Where the agent works. */
  readonly #folder: string;
  readonly #env: Environment;
  readonly #now: () => number;
  #beatAt = 0;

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
    const { sessionId, harness } = this.#order.request;
    const since = new Date(this.#now()).toISOString();
    const status: AgentActivityStatus = { state, tool, since, source: "runtime", harness };
    await this.#tell([this.#order.place, ...this.#copies()], (machine) =>
      machine.mutate("capture.activity", { sessionId, status }),
    );
  }

  /** The log that sent the run knows that it lives by its lease, the copies by this. */
  async beat(): Promise<void> {
    if (this.#now() - this.#beatAt < BEAT_MS) return;
    this.#beatAt = this.#now();
    const report = { host: hostname(), alive: [this.#order.request.sessionId], gone: [] };
    await this.#tell(this.#copies(), (machine) => machine.mutate("capture.heartbeat", report));
  }

  #copies(): RunPlace[] {
    return copiesOf(this.#order, this.#env);
  }

  async #tell(
    places: RunPlace[],
    tell: (machine: ReturnType<typeof machineAt>) => Promise<unknown>,
  ): Promise<void> {
    await Promise.allSettled(places.map(async (place) => tell(machineAt(place, this.#env))));
  }
}
