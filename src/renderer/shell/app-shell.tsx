import type { ReactNode } from "react";
import { SIDEBAR_WIDTH } from "../../shared/shell-state.ts";
import styles from "./app-shell.module.css";
import { Contained } from "./contained.tsx";

export interface AppShellProps {
  /** Only the main panel, and a strip to drag the window by. */
  bare: boolean;
  sidebarOpen: boolean;
  /** In px. */
  sidebarWidth?: number;
  titleBar: ReactNode;
  sidebarHeader: ReactNode;
  sidebar: ReactNode;
  sidebarFooter: ReactNode;
  sidebarResize: ReactNode;
  main: ReactNode;
}

/** The window's layout. */
export function AppShell(props: AppShellProps) {
  const { bare, sidebarOpen, sidebarWidth = SIDEBAR_WIDTH.min } = props;
  return (
    <div className={styles.window} data-bare={bare || undefined}>
      {bare && <div className={styles.drag} />}
      {/* Hidden, not gone: what watches over the window and opens its dialogs lives in it. */}
      <div hidden={bare}>
        <Contained>{props.titleBar}</Contained>
      </div>
      <div className={styles.columns}>
        {sidebarOpen && (
          <aside
            aria-label="Sidebar"
            hidden={bare}
            className={styles.sidebar}
            style={{ width: sidebarWidth }}
          >
            <Contained>{props.sidebarHeader}</Contained>
            <div className={styles.list}>{props.sidebar}</div>
            <Contained>{props.sidebarFooter}</Contained>
            <Contained>{props.sidebarResize}</Contained>
          </aside>
        )}
        <main className={styles.main} data-alone={!sidebarOpen || undefined}>
          {props.main}
        </main>
      </div>
    </div>
  );
}
