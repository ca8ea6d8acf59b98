import { hash } from "node:crypto";
import { launchedAgentStamp } from "@quillmere/schema/agent-stamp.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { SessionLineage } from "@quillmere/schema/events/session.ts";
import type { EventType, PayloadOf } from "@quillmere/schema/events/types.ts";
import { redacted, redactedDeep, redactedLines } from "@quillmere/schema/redact.ts";
import { cleanSessionTitle, forkTitle, sessionTitleOr } from "@quillmere/schema/session-title.ts";
import { type Draft, draftOf } from "./draft.ts";
import type { Fact, MessageFact } from "./harness/fact.ts";
import { limitedBlock, limitedText } from "./limits.ts";

const TITLE_MAX = 200;
const UNTITLED = "Untitled session";
/** A bare command or a setting, such as "/login" or "/model opus", does not say what a session is about. */
const COMMAND = /^\/(?:[\w:-]+|(?:add-dir|effort|mcp|model|plugin|rename) .*)$/;
/** Stands for a picture, which does not say it either. */
const PICTURE = "(image)";

/** What is known of a session before its first event. */
export interface Origin {
  session: string;
  harness: string;
  /** The log knows it already: one of our own runs began it. */
  isLaunched?: boolean;
  /** The stamp of that run, where it is not the one of the harness whose file this is. */
  stamp?: string;
  /** One of our own runs began it, but for another workspace than these events. */
  isCopy?: boolean;
  /** What it was asked, when its file does not say so. */
  firstWords?: string;
  folder: string;
  /** The clean address of its repository. */
  remote?: string;
  parent?: SessionLineage;
  forkedFrom?: string;
}

interface Written extends Origin {
  /** The last title, and how many there were. */
  title: string;
  titles: number;
  isTitled: boolean;
  isCreated: boolean;
  /** Commands to the program, before anything else was said: they alone are no session. */
  commands: readonly MessageFact[];
}

/** Kept with the reading position, so that a file goes on where it stopped. */
export interface WriterState {
  ms: number;
  /** Events of the file so far in this millisecond. */
  place: number;
  sessions: Readonly<Record<string, Written>>;
}

export interface Writing {
  state: WriterState;
  drafts: Draft[];
}

export const emptyWriter: WriterState = { ms: 0, place: 0, sessions: {} };

export function withSession(state: WriterState, origin: Origin): WriterState {
  const isKnown = origin.isLaunched === true;
  const begun = { title: "", titles: 0, isTitled: isKnown, isCreated: isKnown, commands: [] };
  const written = { ...begun, ...origin };
  return { ...state, sessions: { ...state.sessions, [origin.session]: written } };
}

/** Turns what a reader found into events. `now` stands in for records without any time. */
export function write(state: WriterState, fact: Fact, now: number): Writing {
  const session = state.sessions[fact.session];
  if (!session) return { state, drafts: [] };
  switch (fact.kind) {
    case "title":
      return titled(state, session, fact.title, now);
    case "message":
      return session.isCreated
        ? message(state, session, fact, now)
        : firstMessage(state, session, fact, now);
    case "turn": {
      if (fact.edge !== "interrupted" || !session.isCreated) return { state, drafts: [] };
      return add({ state, drafts: [] }, session, {
        type: "quillmere.session.interrupted",
        key: `${fact.id}:interrupted`,
        ms: msOf(fact.at, now),
        payload: {},
      });
    }
    case "session":
    case "spawn":
      return { state, drafts: [] };
  }
}

function msOf(at: string, now: number): number {
  return at ? Date.parse(at) : now;
}

function titled(state: WriterState, session: Written, raw: string, now: number): Writing {
  const words = cleanSessionTitle(redacted(raw)).slice(0, TITLE_MAX);
  const title = words && isFork(session) ? forkTitle(words) : words;
  if (!title || title === session.title) return { state, drafts: [] };
  const renamed = { ...session, title, titles: session.titles + 1, isTitled: true };
  const next = withWritten(state, renamed);
  if (!session.isCreated) return { state: next, drafts: [] };
  const key = `${renamed.titles}-${hash("sha256", title).slice(0, 12)}:titled`;
  const ms = state.ms || now;
  return add({ state: next, drafts: [] }, renamed, {
    type: "quillmere.session.titled",
    key,
    ms,
    payload: { title },
  });
}

/** Tells the title that a session has now as a new one. */
export function titledAgain(state: WriterState, session: Written, now: number): Draft[] {
  const { title } = session;
  const key = `${hash("sha256", title).slice(0, 12)}:titled-again`;
  const type = "quillmere.session.titled";
  return add({ state, drafts: [] }, session, { type, key, ms: now, payload: { title } }).drafts;
}

function withWritten(state: WriterState, session: Written): WriterState {
  return { ...state, sessions: { ...state.sessions, [session.session]: session } };
}

/** Commands to the program wait until something else is said. */
function firstMessage(
  state: WriterState,
  session: Written,
  fact: MessageFact,
  now: number,
): Writing {
  const said = [...session.commands, fact];
  if (fact.role === "user" && COMMAND.test(fact.text)) {
    return { state: withWritten(state, { ...session, commands: said }), drafts: [] };
  }
  return said.reduce<Writing>(
    (before, one) => {
      const current = before.state.sessions[session.session] ?? session;
      const { state, drafts } = message(before.state, { ...current, commands: [] }, one, now);
      return { state, drafts: [...before.drafts, ...drafts] };
    },
    { state, drafts: [] },
  );
}

function message(state: WriterState, session: Written, fact: MessageFact, now: number): Writing {
  const ms = msOf(fact.at, now);
  const text = limitedText(redacted(fact.text));
  const isPersons = fact.role === "user" && text !== "" && text !== PICTURE && !COMMAND.test(text);
  const begun = session.isCreated
    ? { state, drafts: [] }
    : created(state, session, isPersons || session.parent ? text : "", ms);
  const current = begun.state.sessions[session.session] ?? session;
  const named = isPersons && !current.isTitled ? titled(begun.state, current, text, ms) : undefined;
  const before = named ? { state: named.state, drafts: [...begun.drafts, ...named.drafts] } : begun;
  return add(before, current, {
    type: "quillmere.session.message_posted",
    key: `${fact.id}:message`,
    ms,
    payload: {
      messageId: fact.id,
      text,
      role: fact.role,
      ...(fact.blocks.length > 0 && { blocks: fact.blocks.map(safeBlock) }),
      agent: session.isLaunched
        ? (session.stamp ?? launchedAgentStamp(session.harness))
        : session.harness,
      origin: "transcript",
    },
  });
}

/** A session begins with its first message: one that was opened and left is none. */
function created(state: WriterState, session: Written, firstWords: string, ms: number): Writing {
  const words = redacted(session.parent?.description ?? session.firstWords ?? "") || firstWords;
  const own = sessionTitleOr(words.slice(0, 4 * TITLE_MAX), UNTITLED).slice(0, TITLE_MAX);
  const title = session.title || (isFork(session) ? forkTitle(own) : own);
  const isTitled = session.title !== "" || own !== UNTITLED;
  const begun = { ...session, title, isTitled, isCreated: true };
  const { harness: agent, folder: cwd, parent, remote, forkedFrom, isCopy } = session;
  const lineage = parent && {
    parent: { ...parent, description: redactedOrNone(parent.description) },
  };
  const first = add({ state: withWritten(state, begun), drafts: [] }, begun, {
    type: "quillmere.session.created",
    key: "session:created",
    ms,
    payload: { title, agent, cwd, ...lineage, ...(isCopy && { isCopy }) },
  });
  const observed = remote
    ? add(first, begun, {
        type: "quillmere.session.repository_observed",
        key: "session:repository",
        ms,
        payload: { repository: remote },
      })
    : first;
  return forkedFrom && isFork(session)
    ? add(observed, begun, {
        type: "quillmere.session.forked",
        key: "session:forked",
        ms,
        payload: {
          fromSessionId: forkedFrom,
          intoSessionId: session.session,
        },
      })
    : observed;
}

function isFork({ session, forkedFrom }: Origin): boolean {
  return forkedFrom !== undefined && forkedFrom !== session;
}

function redactedOrNone(text: string | undefined): string | undefined {
  return text && redacted(text);
}

interface WrittenFact<Type extends EventType> {
  type: Type;
  /** The record's id and the kind of fact: unique in the session. */
  key: string;
  ms: number;
  payload: Partial<PayloadOf<Type>>;
}

function add<Type extends EventType>(
  before: Writing,
  session: Written,
  { type, key, ms, payload }: WrittenFact<Type>,
): Writing {
  const place = ms === before.state.ms ? before.state.place + 1 : 0;
  const { harness, parent } = session;
  const root = parent?.rootSessionId ?? session.session;
  const draft = draftOf(
    { session: session.session, harness, root },
    type,
    { key, ms, place },
    payload,
  );
  return { state: { ...before.state, ms, place }, drafts: [...before.drafts, draft] };
}

function safeBlock(block: SessionContentBlock): SessionContentBlock {
  switch (block.kind) {
    case "tool_use":
      return limitedBlock({ ...block, input: redactedDeep(block.input) });
    case "tool_result": {
      const patch = block.patch?.map((hunk) => ({ ...hunk, lines: redactedLines(hunk.lines) }));
      const content = redacted(block.content);
      const plan = block.plan && redacted(block.plan);
      return limitedBlock({ ...block, content, ...(patch && { patch }), ...(plan && { plan }) });
    }
    case "thinking":
      return limitedBlock({ ...block, text: redacted(block.text) });
  }
}
