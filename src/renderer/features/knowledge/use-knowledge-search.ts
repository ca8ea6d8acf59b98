import type { KnowledgeFound } from "@quillmere/ui/knowledge/search-view.tsx";
import { useRef, useState } from "react";
import { useApi, useBridge, useShell } from "../../shell/shell-context.ts";

/** Searches what the workspace knows. A source that does not answer has found nothing. */
export function useKnowledgeSearch() {
  const api = useApi();
  const bridge = useBridge();
  const { backend } = useShell();
  const [found, setFound] = useState<KnowledgeFound>();
  const last = useRef("");

  const search = async (query: string) => {
    last.current = query;
    if (!query) return setFound(undefined);
    const isWanted = () => last.current === query;
    const teammates = backend === "local" ? bridge.teammates.memories(query) : undefined;
    const docs = await api.query("docs.list", { query }).catch(() => []);
    if (isWanted()) setFound({ query, docs });
    // The tool behind it may take half a minute.
    const memories = await teammates?.catch(() => []);
    if (memories && isWanted()) {
      setFound((latest) => latest && { ...latest, teammates: memories });
    }
  };
  return { found, search };
}
