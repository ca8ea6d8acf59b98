import { hostname } from "node:os";
import { activityAfter } from "@quillmere/capture/activity.ts";
import type { MessageFact } from "@quillmere/capture/harness/fact.ts";
import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { AgentActivityStatus } from "@quillmere/schema/activity.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import { machineAt } from "../runtime/run-place.ts";
import { copiesOf, isOpenToAll } from "./run-copies.ts";
import type { RunOrder } from "./run-order.ts";

const BEAT_MS = 30_000;

type Machine = ReturnType<typeof machineAt>;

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
    const tell = (machine: Machine) => machine.mutate("capture.activity", { sessionId, status });
    await Promise.all([this.#tell([this.#order.place], tell), this.#tellCopies(tell)]);
  }

  /** The log that sent the run knows that it lives by its lease, the copies by this. */
  async beat(): Promise<void> {
    if (this.#now() - this.#beatAt < BEAT_MS) return;
    this.#beatAt = this.#now();
    const report = { host: hostname(), alive: [this.#order.request.sessionId], gone: [] };
    await this.#tellCopies((machine) => machine.mutate("capture.heartbeat", report));
  }

  async #tellCopies(tell: (machine: Machine) => Promise<unknown>): Promise<void> {
    const copies = copiesOf(this.#order, this.#env);
    if (copies.length === 0) return;
    const isOpen = await isOpenToAll(this.#order, this.#env).catch(() => false);
    if (isOpen) await this.#tell(copies, tell);
  }

  async #tell(places: RunPlace[], tell: (machine: Machine) => Promise<unknown>): Promise<void> {
    await Promise.allSettled(places.map(async (place) => tell(machineAt(place, this.#env))));
  }
}
