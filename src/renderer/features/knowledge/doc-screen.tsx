import { LeftTexts } from "@quillmere/ui/composer/left-words.tsx";
import { QuietButton } from "@quillmere/ui/controls/button.tsx";
import { desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import { DocEditor } from "@quillmere/ui/knowledge/docs/editor/doc-editor.tsx";
import { unsentTexts } from "@quillmere/ui/knowledge/docs/editor/unsent-place.ts";
import { type DocsHost, DocsHostProvider } from "@quillmere/ui/knowledge/docs/host.tsx";
import { desktopDocStreamConnect } from "@quillmere/ui/knowledge/docs/stream.ts";
import { docTitle } from "@quillmere/ui/knowledge/knowledge-model.ts";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { activeTab } from "@quillmere/ui/tabs/tab-set.ts";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { AppWindow } from "lucide-react";
import { useMemo } from "react";
import { deepLinkFor } from "../../../shared/deep-links.ts";
import { desktopLinkFor, openHref } from "../../lib/open-entries.ts";
import { desktopApiErrorCode } from "../../lib/procedures.ts";
import { quietly } from "../../lib/quietly.ts";
import {
  useApi,
  useBridge,
  useNavigate,
  useRoute,
  useShell,
  useTabTitle,
} from "../../shell/shell-context.ts";
import styles from "./doc-screen.module.css";
import { type DocScreenData, useDocScreenData } from "./use-doc-screen-data.ts";

/** The doc that the route names. */
export default function DocScreen() {
  const route = useRoute();
  return route.kind === "doc" ? <DocOf key={route.id} id={route.id} /> : null;
}

function DocOf({ id }: { id: string }) {
  const navigate = useNavigate();
  const doc = useDocScreenData(id);
  const { me, failure } = doc;
  useTitleWithoutDoc(!doc.data && doc.failure !== undefined);
  return (
    <div className={styles.screen}>
      {!doc.data && (
        <ScreenHeader
          place="knowledge"
          title="Knowledge"
          onTitle={() => navigate({ kind: "knowledge" })}
        />
      )}
      {failure?.locked && me && <LeftTexts read={() => unsentTexts(me, id)} />}
      <ScreenData
        from={doc}
        testId="doc"
        what="Could not load this doc."
        onBack={navigate.back}
        skeleton={<Skeleton />}
      >
        {(loaded) => <LoadedDoc {...loaded} onChanged={doc.reload} />}
      </ScreenData>
    </div>
  );
}

/** A tab that has never shown its doc would go by the doc's id. */
function useTitleWithoutDoc(isMissing: boolean): void {
  const tabs = useTabs();
  const known = tabs && activeTab(tabs.state)?.title;
  useTabTitle({ title: isMissing ? (known ?? "Doc") : undefined });
}

function LoadedDoc({
  detail,
  onChanged,
  ...data
}: DocScreenData & { onChanged: () => Promise<void> }) {
  const { entityId } = detail.doc;
  const bridge = useBridge();
  useTabTitle({ title: docTitle(detail.doc) });
  return (
    <DocsHostProvider host={useDesktopDocsHost(onChanged)}>
      <DocEditor
        initial={detail}
        {...data}
        namedSave
        offlineText="Not saved. Reconnecting"
        reviewConflicts
        actions={
          <QuietButton
            title="Open in new window"
            onClick={() =>
              quietly(bridge.shell.openWindow(deepLinkFor({ kind: "doc", id: entityId })))
            }
          >
            <AppWindow size={14} />
            <span>New window</span>
          </QuietButton>
        }
      />
    </DocsHostProvider>
  );
}

function useDesktopDocsHost(reload: () => Promise<void>): DocsHost {
  const api = useApi();
  const bridge = useBridge();
  const navigate = useNavigate();
  const shell = useShell();
  const { backend, webUrl } = shell;
  return useMemo(
    () => ({
      api: desktopDocsApi(api, desktopApiErrorCode),
      connect: desktopDocStreamConnect(api, bridge.api.stream),
      linkTo: (path) => desktopLinkFor(path, { backend, webUrl }),
      navigation: {
        open: (path) => openHref(path, { navigate, bridge }),
        refresh: () => void reload(),
      },
    }),
    [api, bridge, navigate, backend, webUrl, reload],
  );
}

const Skeleton = () => (
  <div className={styles.skeleton} aria-busy="true" data-testid="doc-skeleton">
    <div>
      <i />
      <i />
      <i />
      <i />
    </div>
    <aside />
  </div>
);
