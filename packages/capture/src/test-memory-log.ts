import { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import { type EventType, type PayloadOf, payloadSchemaOf } from "@quillmere/schema/events/types.ts";
import type { AppendAnswer, NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import type { CaptureLog } from "./capture-log.ts";

/** For tests: a log in memory that takes and refuses events as the store does. */
export class MemoryLog implements CaptureLog {
  readonly workspace = {
    tenantId: "0b1f9c1e-3a52-4c8e-9d6f-000000000001",
    workspaceId: "0b1f9c1e-3a52-4c8e-9d6f-000000000002",
    principalId: "0b1f9c1e-3a52-4c8e-9d6f-000000000003",
  };
  addedAt?: string;
  readonly events: NewEvent[] = [];
  readonly refused: string[] = [];
  duplicates = 0;
  readonly beats: Parameters<CaptureLog["heartbeat"]>[0][] = [];
  readonly activities: Parameters<CaptureLog["activity"]>[0][] = [];
  readonly waiting: Awaited<ReturnType<CaptureLog["takeMessages"]>>["messages"] = [];
  readonly handedOver: Parameters<CaptureLog["handed"]>[0][] = [];
  /** Set to make the store fall silent. */
  isAway = false;
  readonly #known = new Set<string>();

  async append(events: NewEvent[]): Promise<AppendAnswer> {
    if (this.isAway) throw new Error("The store does not answer.");
    const before = this.events.length;
    const refused = events.flatMap((event) => this.#take(event) ?? []);
    this.refused.push(...refused.map(({ reason }) => reason));
    const inserted = this.events.length - before;
    const duplicate = events.length - inserted - refused.length;
    this.duplicates += duplicate;
    return { inserted, duplicate, refused };
  }

  async heartbeat(report: (typeof this.beats)[number]): Promise<void> {
    this.beats.push(report);
  }

  async activity(post: (typeof this.activities)[number]): Promise<void> {
    this.activities.push(post);
  }

  async takeMessages(): ReturnType<CaptureLog["takeMessages"]> {
    return { messages: this.waiting.splice(0) };
  }

  async handed(input: (typeof this.handedOver)[number]): Promise<void> {
    this.handedOver.push(input);
  }

  payloads<Type extends EventType>(type: Type): PayloadOf<Type>[] {
    return this.events.filter((event) => event.type === type).map(({ payload }) => Object(payload));
  }

  #take(event: NewEvent): AppendAnswer["refused"][number] | undefined {
    const key = `${event.source} ${event.sourceId}`;
    if (this.#known.has(key) || this.#known.has(event.id)) return undefined;
    const envelope = EventEnvelope.safeParse({ ...event, ingestedAt: event.occurredAt });
    const payload = payloadSchemaOf(event.type)?.safeParse(event.payload);
    const problem = envelope.error ?? payload?.error;
    if (problem || !payload)
      return { id: event.id, reason: problem?.message ?? `unknown type ${event.type}` };
    this.#known.add(key).add(event.id);
    this.events.push(event);
    return undefined;
  }
}
