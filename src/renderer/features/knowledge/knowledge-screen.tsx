import {
  type KnowledgeHost,
  KnowledgeHostProvider,
  type KnowledgeWrites,
} from "@quillmere/ui/knowledge/knowledge-host.tsx";
import { KnowledgeSurface } from "@quillmere/ui/knowledge/knowledge-surface.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { ListSkeleton } from "@quillmere/ui/screen/screen-states.tsx";
import { useCallback, useMemo } from "react";
import { openHref, useDesktopOpenEntries } from "../../lib/open-entries.ts";
import { useApi, useBridge, useNavigate, useRoute } from "../../shell/shell-context.ts";
import styles from "./knowledge-screen.module.css";
import { useKnowledgeData } from "./use-knowledge-data.ts";
import { useKnowledgeMemory } from "./use-knowledge-memory.tsx";
import { useKnowledgeSearch } from "./use-knowledge-search.ts";

const EMPTY_LINKS = [
  { label: "Start a session", href: "/new" },
  { label: "Connect a repository", href: "/settings" },
];

/** The workspace's docs, its decisions and what a search of them finds. */
export default function KnowledgeScreen() {
  const { screen, ...sides } = useKnowledgeData();
  const { found, search } = useKnowledgeSearch();
  const { memory, reload: reloadMemory } = useKnowledgeMemory();
  const { reload: reloadScreen } = screen;
  const refresh = useCallback(() => {
    void reloadScreen();
    void reloadMemory();
  }, [reloadScreen, reloadMemory]);
  const { host, writes } = useKnowledgeHost(refresh);
  const route = useRoute();
  const navigate = useNavigate();
  return (
    <div className={styles.screen}>
      {!screen.data && <ScreenHeader place="knowledge" title="Knowledge" />}
      <ScreenData
        from={screen}
        testId="knowledge"
        what="Could not load Knowledge."
        skeleton={<Skeleton />}
      >
        {(loaded) => (
          <KnowledgeHostProvider host={host} writes={writes}>
            <KnowledgeSurface
              {...loaded}
              {...sides}
              memory={memory}
              found={found}
              onSearch={(query) => void search(query)}
              emptyLinks={EMPTY_LINKS}
              at={route.kind === "knowledge" ? route.at : undefined}
              onLeave={() => navigate({ kind: "knowledge" }, { replace: true })}
            />
          </KnowledgeHostProvider>
        )}
      </ScreenData>
    </div>
  );
}

/** The index beside its column. */
const Skeleton = () => (
  <div className={styles.skeleton}>
    <ListSkeleton testId="knowledge-skeleton" />
  </div>
);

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
