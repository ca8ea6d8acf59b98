import { sessionRefText } from "@quillmere/doc-text/doc-refs.ts";
import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { useEffect, useState } from "react";
import type { DocsApi } from "../api.ts";
import { useDocsHost } from "../host.tsx";

/** The pause in typing before a search is sent. */
const SEARCH_MS = 150;
const ASKED = 20;
/** The most choices that are shown. */
const LIMIT = 8;

/** An issue or a session that a doc can name. */
export interface RefChoice {
  key: string;
  kind: "issue" | "session";
  /** What is written into the doc. */
  insert: string;
  label: string;
  /** The ref, or the stamp of the session's agent. */
  detail?: string;
}

/** What can be linked to a doc without being named in it. */
export type LinkTarget = Parameters<DocsApi["link"]>[1];

export interface RefSearch {
  choices: readonly RefChoice[];
  isBusy: boolean;
  hasFailed: boolean;
}

const IDLE: RefSearch = { choices: [], isBusy: false, hasFailed: false };

function choiceOf({ type, ref, sessionId, title, subtitle }: SearchHit): RefChoice | undefined {
  if ((type === "issue" || type === "ticket") && ref) {
    return { key: `issue:${ref}`, kind: "issue", insert: ref, label: title, detail: ref };
  }
  if (type !== "session" || !sessionId) return undefined;
  const insert = sessionRefText(sessionId);
  return { key: insert, kind: "session", insert, label: title, detail: subtitle };
}

/** The hits that a doc can name, each once, in the order of the search. */
export function refChoices(hits: readonly SearchHit[]): RefChoice[] {
  const choices = new Map<string, RefChoice>();
  for (const hit of hits) {
    const choice = choiceOf(hit);
    if (choice && !choices.has(choice.key)) choices.set(choice.key, choice);
  }
  return [...choices.values()].slice(0, LIMIT);
}

/** Finds issues and sessions by what is being typed. Without a query nothing is asked. */
export function useRefSearch(typed: string | undefined): RefSearch {
  const { api } = useDocsHost();
  const query = typed?.trim() ?? "";
  const [search, setSearch] = useState(IDLE);
  useEffect(() => {
    if (!query) return setSearch(IDLE);
    setSearch((last) => ({ ...last, isBusy: true }));
    let isWanted = true;
    const timer = setTimeout(async () => {
      const found = await api.search(query, ASKED).then(refChoices, () => undefined);
      if (isWanted) setSearch({ choices: found ?? [], isBusy: false, hasFailed: !found });
    }, SEARCH_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [api, query]);
  return query ? search : IDLE;
}
