import type { SavedView } from "@quillmere/schema/procedures/views.ts";
import { parseIssueState } from "@quillmere/ui/issues/issue-view-state.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ownerWords, SURFACE_LABEL, viewTarget } from "@quillmere/ui/saved-views/saved-views.ts";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { EmptyState, QuietNote } from "@quillmere/ui/screen/screen-states.tsx";
import { useMemo } from "react";
import { ISSUES_REFRESH } from "../../issues/desktop-issues-list.tsx";
import { quietly } from "../../lib/quietly.ts";
import { ObjectIssuesList } from "../../object-pages/object-issues-list.tsx";
import { ObjectPage } from "../../object-pages/object-page.tsx";
import {
  useApi,
  useBridge,
  useNavigate,
  useRoute,
  useShell,
  useTabTitle,
} from "../../shell/shell-context.ts";
import styles from "./view-screen.module.css";

const NO_ISSUES = { title: "No issues match this view", body: "Create one with C." };

/** The saved view that the route names. */
export default function ViewScreen() {
  const route = useRoute();
  return route.kind === "view" ? <ViewOf key={route.id} id={route.id} /> : null;
}

function ViewOf({ id }: { id: string }) {
  const api = useApi();
  const navigate = useNavigate();
  const read = useScreenData(() => api.query("views.detail", { id }), `view:${id}`, ISSUES_REFRESH);
  useTabTitle({ title: read.data?.name });
  return (
    <ObjectPage kind="view" from={read}>
      {(view) => (
        <>
          <ScreenHeader
            title="Saved views"
            detail={view.name}
            onTitle={() => navigate({ kind: "views" })}
          >
            <span className={styles.facts}>
              {SURFACE_LABEL[view.surface]}, {ownerWords(view)}
            </span>
          </ScreenHeader>
          {view.surface === "issues" ? <IssuesOf view={view} /> : <SessionsOf view={view} />}
        </>
      )}
    </ObjectPage>
  );
}

/** Looking at the list in another way leaves the saved view as it is. */
function IssuesOf({ view }: { view: SavedView }) {
  const api = useApi();
  const issues = useScreenData(() => api.query("issues.list", {}), "issues", ISSUES_REFRESH);
  const initialState = useMemo(() => parseIssueState(view.query), [view.query]);
  return (
    <ScreenData from={issues} testId="view-issues" what="Could not load this view.">
      {(payload) => (
        <ObjectIssuesList
          payload={payload}
          initialState={initialState}
          noIssues={NO_ISSUES}
          onChanged={issues.reload}
        />
      )}
    </ScreenData>
  );
}

function SessionsOf({ view }: { view: SavedView }) {
  const bridge = useBridge();
  const { backend } = useShell();
  if (backend === "local") {
    return (
      <QuietNote>
        This view filters Sessions, which opens on the web app. Sign in to a hosted workspace to
        open it there.
      </QuietNote>
    );
  }
  return (
    <EmptyState
      sentence="This view filters Sessions, which opens on the web app for now."
      action={{
        label: "Open in browser",
        onClick: () => quietly(bridge.shell.openInBrowser(viewTarget(view))),
      }}
    />
  );
}
