import {
  type KnowledgeHost,
  KnowledgeHostProvider,
  type KnowledgeWrites,
} from "@quillmere/ui/knowledge/knowledge-host.tsx";
import { KnowledgeSkeleton, KnowledgeSurface } from "@quillmere/ui/knowledge/knowledge-surface.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useCallback, useMemo } from "react";
import { routeForHref } from "../../../shared/routes.ts";
import { openHref, useDesktopOpenEntries } from "../../lib/open-entries.ts";
import { useApi, useBridge, useNavigate, useRoute } from "../../shell/shell-context.ts";
import styles from "./knowledge-screen.module.css";
import { useKnowledgeData } from "./use-knowledge-data.ts";
import { useKnowledgeMemory } from "./use-knowledge-memory.tsx";
import { useKnowledgeSearch } from "./use-knowledge-search.ts";

const EMPTY_LINKS = [
  { label: "Start a session", href: "/new", testId: "index-empty-new-session" },
  { label: "Connect a repository", href: "/settings", testId: "index-empty-settings" },
];

/** The workspace's docs, its decisions and what a search of them finds. */
export default function KnowledgeScreen() {
  const route = useRoute();
  const at = route.kind === "knowledge" ? route.at : undefined;
  const { screen, ...sides } = useKnowledgeData(at);
  const { found, search } = useKnowledgeSearch();
  const { reload: reloadMemory, ...memory } = useKnowledgeMemory();
  const { reload: reloadScreen } = screen;
  const refresh = useCallback(() => {
    void reloadScreen();
    void reloadMemory();
  }, [reloadScreen, reloadMemory]);
  const { host, writes } = useKnowledgeHost(refresh);
  const navigate = useNavigate();
  return (
    <div className={styles.screen}>
      {!screen.data && <ScreenHeader place="knowledge" title="Knowledge" />}
      <ScreenData
        from={screen}
        testId="knowledge"
        what="Could not load Knowledge."
        skeleton={<KnowledgeSkeleton testId="knowledge-skeleton" />}
      >
        {(loaded) => (
          <KnowledgeHostProvider host={host} writes={writes}>
            <KnowledgeSurface
              {...loaded}
              {...sides}
              {...memory}
              {...found}
              onSearch={(query) => void search(query)}
              emptyLinks={EMPTY_LINKS}
              keys
              syncHash={false}
              at={at}
              onMove={(hash) => {
                // A search that is still on its way leads nobody back.
                void search("");
                navigate(routeForHref(`/knowledge${hash}`), { replace: true });
              }}
            />
          </KnowledgeHostProvider>
        )}
      </ScreenData>
    </div>
  );
}

function useKnowledgeHost(refresh: () => void) {
  const api = useApi();
  const bridge = useBridge();
  const navigate = useNavigate();
  const openEntries = useDesktopOpenEntries();
  return useMemo((): { host: KnowledgeHost; writes: KnowledgeWrites } => {
    const host = {
      open: (path: string) => openHref(path, { navigate, bridge }),
      openInNewTab: (path: string) => openHref(path, { navigate, bridge }, { newTab: true }),
      refresh,
      openEntries,
      readDecisionLog: (issueEntityId: string, cursor: string | null) =>
        api.query("decisions.log", { issueEntityId, cursor, limit: 50 }),
    };
    const writes: KnowledgeWrites = {
      createDoc: (doc) => api.mutate("docs.create", doc),
      archiveDoc: (entityId) => api.mutate("docs.archive", { entityId, archived: true }),
      deleteDoc: (entityId) => api.mutate("docs.remove", { entityId }),
      readMemoryHistory: () => api.mutate("memory.readHistory"),
      setUpMemory: (slots) => api.mutate("memory.setUp", slots),
    };
    return { host, writes };
  }, [api, bridge, navigate, openEntries, refresh]);
}
