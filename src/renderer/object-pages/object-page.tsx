import type { LiveData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ObjectHostProvider } from "@quillmere/ui/object-pages/host.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import type { ReactNode } from "react";
import { useNavigate, useTabTitle } from "../shell/shell-context.ts";
import { useDesktopObjectHost } from "./object-host.ts";
import styles from "./object-page.module.css";

const LISTS = {
  project: { kind: "projects", title: "Projects" },
  team: { kind: "teams", title: "Teams" },
  view: { kind: "views", title: "Saved views" },
} as const;

export interface ObjectPageProps<Value> {
  kind: keyof typeof LISTS;
  from: LiveData<Value>;
  children: (value: Value) => ReactNode;
}

/** The page of a project, a team or a saved view: its header above a list that fills the rest. */
export function ObjectPage<Value>({ kind, from, children }: ObjectPageProps<Value>) {
  const navigate = useNavigate();
  const host = useDesktopObjectHost(from.reload);
  const list = LISTS[kind];
  // The tab still has the name of what its reader may not see any more.
  useTabTitle({ title: from.failure?.locked ? list.title : undefined });
  return (
    <div className={styles.page}>
      {!from.data && (
        <ScreenHeader title={list.title} onTitle={() => navigate({ kind: list.kind })} />
      )}
      <ScreenData
        from={from}
        testId={kind}
        what={`Could not load this ${kind}.`}
        onBack={navigate.back}
      >
        {(value) => <ObjectHostProvider host={host}>{children(value)}</ObjectHostProvider>}
      </ScreenData>
    </div>
  );
}
