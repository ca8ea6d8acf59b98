import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import type { SearchState } from "@quillmere/ui/palette/palette-rows.ts";
import { useEffect, useState } from "react";
import { useApi } from "../../shell/shell-context.ts";

const SEARCH_DEBOUNCE_MS = 120;
/** A search that answers within this time after it was sent is never mentioned. */
const SLOW_MS = 150;
const SEARCH_LIMIT = 20;

const IDLE: SearchState = { answer: undefined, searching: false, error: false };

/** Searches once typing pauses. What was found stays until the next answer, so nothing flickers. */
export function useSearch(typed: string): SearchState {
  const api = useApi();
  const query = typed.trim();
  const [search, setSearch] = useState(IDLE);

  useEffect(() => {
    if (query === "") {
      setSearch(IDLE);
      return;
    }
    const change = (next: Partial<SearchState>) => setSearch((last) => ({ ...last, ...next }));
    const slow = setTimeout(() => change({ searching: true }), SEARCH_DEBOUNCE_MS + SLOW_MS);
    let isLatest = true;
    const settle = (next: Partial<SearchState>) => {
      if (!isLatest) return;
      clearTimeout(slow);
      change({ searching: false, error: false, ...next });
    };
    const pause = setTimeout(() => {
      api.query("search.universal", { query, limit: SEARCH_LIMIT }).then(
        (hits: SearchHit[]) => settle({ answer: { query, hits } }),
        () => settle({ error: true }),
      );
    }, SEARCH_DEBOUNCE_MS);
    return () => {
      isLatest = false;
      clearTimeout(pause);
      clearTimeout(slow);
    };
  }, [api, query]);

  return search;
}
