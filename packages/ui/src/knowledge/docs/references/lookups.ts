import { docRefs, sessionIdsIn, sessionRefText } from "@quillmere/doc-text/doc-refs.ts";
import type { RefIssue, RefSession } from "@quillmere/schema/procedures/docs.ts";
import { createContext, useContext, useEffect, useEffectEvent, useState } from "react";
import { LiveRead } from "../../../live/live-read.ts";
import type { DocsApi } from "../api.ts";
import { useDocsHost } from "../host.tsx";

/** From the last change of the text until its new names are looked up. */
const LOOKUP_MS = 300;
/** Titles and states move, so all names are looked up again and again. */
const REFRESH_MS = 60_000;

/** Issues by ref and sessions by id. */
export interface DocNames {
  issues: readonly string[];
  sessions: readonly string[];
}

/** What this reader may know of the issues and sessions that a doc names. */
export interface DocRefsState {
  issues: ReadonlyMap<string, RefIssue>;
  /** By their ids in lower case. */
  sessions: ReadonlyMap<string, RefSession>;
  /** "issue:FER-128" and "session:…", also of names that stand for nothing here. */
  looked: ReadonlySet<string>;
}

const EMPTY: DocRefsState = { issues: new Map(), sessions: new Map(), looked: new Set() };

const DocRefsContext = createContext(EMPTY);

export const DocRefsProvider = DocRefsContext;

export const useDocRefsState = () => useContext(DocRefsContext);

const issueKey = (ref: string) => `issue:${ref}`;

/** Everything that a text names, and what is linked to the doc besides. */
export function withLinked(named: DocNames, linked: DocNames): DocNames {
  const sessions = linked.sessions.map((id) => id.toLowerCase());
  return {
    issues: [...new Set([...named.issues, ...linked.issues])],
    sessions: [...new Set([...named.sessions, ...sessions])],
  };
}

/** The rich editor draws a session's chip also where a word touches its name: it counts for no other. */
export function namesToLookUp(text: string, { issues, sessions }: DocNames): DocNames {
  return withLinked(docRefs(text), { issues, sessions: [...sessions, ...sessionIdsIn(text)] });
}

/** Those that nothing is known of yet. */
export function notLooked({ issues, sessions }: DocNames, { looked }: DocRefsState): DocNames {
  return {
    issues: issues.filter((ref) => !looked.has(issueKey(ref))),
    sessions: sessions.filter((id) => !looked.has(sessionRefText(id))),
  };
}

type Answer = Awaited<ReturnType<DocsApi["references"]>>;

/** The state after an answer: it speaks of the names that were asked for and of no others. */
export function withAnswer(state: DocRefsState, asked: DocNames, answer: Answer): DocRefsState {
  const issues = new Map(state.issues);
  const sessions = new Map(state.sessions);
  for (const ref of asked.issues) issues.delete(ref);
  for (const id of asked.sessions) sessions.delete(id);
  for (const issue of answer.issues ?? []) issues.set(issue.ref, issue);
  for (const session of answer.sessions ?? []) {
    sessions.set(session.sessionId.toLowerCase(), session);
  }
  const keys = [...asked.issues.map(issueKey), ...asked.sessions.map(sessionRefText)];
  return { issues, sessions, looked: new Set([...state.looked, ...keys]) };
}

/** Looks up what a doc names, a moment after its text stops changing and then every minute. */
export function useDocRefs(text: string, linked: DocNames): DocRefsState {
  const { api } = useDocsHost();
  const [state, setState] = useState(EMPTY);
  const lookUp = useEffectEvent(async (isNew: boolean) => {
    const names = namesToLookUp(text, linked);
    const asked = isNew ? notLooked(names, state) : names;
    if (asked.issues.length + asked.sessions.length === 0) return;
    const answer = await api.references({
      issues: [...asked.issues],
      sessions: [...asked.sessions],
    });
    setState((latest) => withAnswer(latest, asked, answer));
  });

  const linkedKey = [...linked.issues, ...linked.sessions].join();
  useEffect(() => {
    // Names that could not be looked up are asked for again with the next change.
    const timer = setTimeout(() => void lookUp(true).catch(() => undefined), LOOKUP_MS);
    return () => clearTimeout(timer);
  }, [text, linkedKey]);
  useEffect(() => {
    const read = new LiveRead(() => lookUp(false), { pace: () => REFRESH_MS });
    read.start();
    return () => read.stop();
  }, []);
  return state;
}
