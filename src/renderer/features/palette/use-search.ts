import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { useEffect, useState } from "react";
import { useApi } from "../../shell/shell-context.ts";

const SEARCH_DEBOUNCE_MS = 120;
const SEARCH_LIMIT = 20;

export interface Search {
  /** Of the last answer; undefined before the first one. */
  hits: readonly SearchHit[] | undefined;
  searching: boolean;
  error: boolean;
}

const IDLE: Search = { hits: undefined, searching: false, error: false };

/** Searches once typing pauses. What was found stays until the next answer, so nothing flickers. */
export function useSearch(typed: string): Search {
  const api = useApi();
  const query = typed.trim();
  const [search, setSearch] = useState(IDLE);

  useEffect(() => {
    if (query === "") return setSearch(IDLE);
    let isLatest = true;
    const settle = (answer: Partial<Search>) => {
      if (isLatest) setSearch((last) => ({ ...last, searching: false, error: false, ...answer }));
    };
    setSearch((last) => ({ ...last, searching: true }));
    const timer = setTimeout(() => {
      api.query("search.universal", { query, limit: SEARCH_LIMIT }).then(
        (hits) => settle({ hits }),
        () => settle({ error: true }),
      );
    }, SEARCH_DEBOUNCE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [api, query]);

  return search;
}
