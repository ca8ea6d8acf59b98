import type { KnowledgeSurfaceProps } from "@quillmere/ui/knowledge/knowledge-surface.tsx";
import { useRef, useState } from "react";
import { useApi, useBridge, useShell } from "../../shell/shell-context.ts";

type Found = Pick<KnowledgeSurfaceProps, "query" | "results" | "docResults" | "teammateResults">;

/** Searches what the workspace knows. A source that does not answer has found nothing. */
export function useKnowledgeSearch() {
  const api = useApi();
  const bridge = useBridge();
  const { backend } = useShell();
  const [found, setFound] = useState<Found>();
  const last = useRef("");

  const search = async (query: string) => {
    last.current = query;
    if (!query) return setFound(undefined);
    const isWanted = () => last.current === query;
    const teammates = backend === "local" ? bridge.teammates.memories(query) : undefined;
    const [results, docResults] = await Promise.all([
      api.query("memory.recall", { query, limit: 10 }).catch(() => []),
      api.query("docs.list", { query }).catch(() => []),
    ]);
    if (isWanted()) setFound({ query, results, docResults });
    // The tool behind it may take half a minute.
    const shared = await teammates?.catch(() => []);
    if (shared && isWanted())
      setFound((latest) => latest && { ...latest, teammateResults: shared });
  };
  return { found, search };
}
