import { SteeringBoundary } from "@quillmere/schema/events/steering.ts";
import type { TailAnswer, TailPageAnswer } from "@quillmere/schema/procedures/terminal.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { codeOf } from "../../errors/failure.ts";
import { fieldsOf, listOf } from "../../live/fields.ts";
import { type ConversationInput, RUN_EVENT_TYPES, type RunEventType } from "./input.ts";
import type { ToolResultBlock, ToolUseBlock } from "./tool-call.ts";

const EVENT_PREFIX = "quillmere.session.";

/** Refusals that another try does not change. */
const REFUSALS = ["NOT_FOUND", "FORBIDDEN", "UNAUTHORIZED", "BAD_REQUEST"];

/** When a message reaches the agent: after its step, or when its turn ends. */
export type DeliversAt = "step" | "turn";

/** What one read gives. */
export interface TailBatch {
  inputs: ConversationInput[];
  /** The place after it; undefined leaves the reader's as it is. */
  cursor?: string;
  /** Whether something runs the session now; undefined when the backend can't tell. */
  live?: boolean;
  /** Present only when the answer says how messages reach the agent. */
  reach?: { deliversAt?: DeliversAt };
}

export interface TailPage extends TailBatch {
  /** The page before this one; undefined at the beginning. */
  olderCursor?: string;
  /** It does not continue from the cursor that was asked for. */
  reset: boolean;
}

export interface PageWanted {
  since?: string;
  before?: string;
}

/** Where a conversation's inputs come from. */
export interface ConversationSource {
  /** What happened after a cursor; all of it without one. */
  read(cursor: string | undefined): Promise<TailBatch>;
  /** A page: the newest, what came after `since`, or the one before `before`. */
  readPage?(wanted: PageWanted): Promise<TailPage>;
  /** The page around an event. Its cursor goes on from there. */
  readAround?(eventId: string): Promise<TailPage>;
  /** Where the session stands now. */
  readState?(): Promise<TailBatch>;
}

/** Backends of other versions may leave lists out. */
type Told<Answer extends TailAnswer> = Partial<Answer> & Pick<Answer, "messages">;

export interface TailCalls {
  tail(since: string | null): Promise<Told<TailAnswer>>;
  page?(wanted: PageWanted & { around?: string }): Promise<Told<TailPageAnswer>>;
  state?(): Promise<Partial<TailAnswer>>;
}

/** The source of a session whose backend answers the three calls, or at least the first. */
export function tailSource({ tail, page, state }: TailCalls): ConversationSource {
  return {
    read: async (cursor) => fromTail(await tail(cursor ?? null)),
    ...(page && {
      readPage: (wanted) => readPage(wanted, page, tail),
      readAround: async (around) => fromPage(await page({ around })),
    }),
    ...(state && { readState: async () => fromTail({ messages: [], ...(await state()) }) }),
  };
}

async function readPage(
  wanted: PageWanted,
  page: NonNullable<TailCalls["page"]>,
  tail: TailCalls["tail"],
): Promise<TailPage> {
  try {
    return fromPage(await page(wanted));
  } catch (error) {
    if (!isMissingProcedure(error)) throw error;
    if (wanted.before) return { inputs: [], reset: false };
    return { ...fromTail(await tail(wanted.since ?? null)), reset: false };
  }
}

/** An answer as inputs. What is malformed or of another kind is left out. */
export function fromTail(answer: Told<TailAnswer>): TailBatch {
  const { messages, deliveries = [], interrupts = [], runEvents = [], ended, cursor } = answer;
  const reach = answer.reach && fieldsOf(answer.reach);
  const inputs: ConversationInput[] = [
    ...messages.map(({ eventId: id, occurredAt: at, text, blocks, ...message }) => ({
      kind: "message" as const,
      id,
      at,
      text: text ?? "",
      blocks: toBlocks(blocks),
      ...message,
    })),
    ...deliveries.flatMap(({ eventId: id, occurredAt: at, messageId, via }) =>
      messageId && SteeringBoundary.safeParse(via).success
        ? [{ kind: "delivered" as const, id, at, messageId, via }]
        : [],
    ),
    ...interrupts.map(({ eventId: id, occurredAt: at, actorPrincipalId, turnRequestEventId }) => ({
      kind: "interrupted" as const,
      id,
      at,
      actorPrincipalId,
      ...(turnRequestEventId && { turnRequestEventId }),
    })),
    ...runEvents.flatMap(({ eventId: id, occurredAt: at, type: told, payload, ...by }) => {
      const type = told.startsWith(EVENT_PREFIX) ? told.slice(EVENT_PREFIX.length) : told;
      return isRunEvent(type)
        ? [{ kind: "run" as const, id, at, type, payload: payload ?? {}, ...by }]
        : [];
    }),
  ];
  if (ended) {
    const { occurredAt: at, reason } = ended;
    inputs.push({ kind: "ended", id: `~ended:${at}`, at, reason });
  }
  const deliversAt = [reach?.deliversAt].find((at) => at === "step" || at === "turn");
  return {
    inputs,
    ...(cursor && { cursor }),
    ...(typeof reach?.live === "boolean" && { live: reach.live }),
    ...(reach && { reach: { deliversAt } }),
  };
}

function fromPage(answer: Told<TailPageAnswer>): TailPage {
  const { olderCursor, reset } = answer;
  return { ...fromTail(answer), reset: reset === true, ...(olderCursor && { olderCursor }) };
}

/** The calls and results among a message's stored blocks, whatever else stands there. */
export function toBlocks(stored: unknown): (ToolUseBlock | ToolResultBlock)[] {
  return listOf(stored).flatMap((entry): (ToolUseBlock | ToolResultBlock)[] => {
    const { kind, toolUseId, name, input, truncated, ...result } = fieldsOf(entry);
    if (typeof toolUseId !== "string") return [];
    if (kind === "tool_use" && typeof name === "string") {
      return [{ kind, toolUseId, name, input, ...(truncated === true && { truncated }) }];
    }
    return kind === "tool_result" ? [{ kind, toolUseId, ...resultFields(result) }] : [];
  });
}

function resultFields(result: Readonly<Record<string, unknown>>) {
  const { isError, content, patch, created, plan } = result;
  return {
    isError: isError === true,
    content: typeof content === "string" ? content : "",
    ...(Array.isArray(patch) && { patch }),
    ...(created === true && { created: true as const }),
    ...(typeof plan === "string" && { plan }),
  };
}

function isRunEvent(type: string): type is RunEventType {
  return RUN_EVENT_TYPES.some((known) => known === type);
}

/** The backend said no, and will say so again. */
export function isRefusal(error: unknown): boolean {
  const code = codeOf(error);
  if (typeof code === "string") return REFUSALS.includes(code);
  const [word = ""] = /^\w+/.exec(messageOf(error)) ?? [];
  return REFUSALS.includes(word);
}

/** An older backend lacks the procedure: its router says so in its own words. */
function isMissingProcedure(error: unknown): boolean {
  return /no procedure found|no "query"-procedure/i.test(messageOf(error));
}
