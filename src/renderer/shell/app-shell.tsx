import type { ReactNode } from "react";
import { SIDEBAR_WIDTH } from "../../shared/shell-state.ts";
import styles from "./app-shell.module.css";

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
      {bare ? <div className={styles.drag} /> : props.titleBar}
      <div className={styles.columns}>
        {sidebarOpen && !bare && (
          <aside aria-label="Sidebar" className={styles.sidebar} style={{ width: sidebarWidth }}>
            {props.sidebarHeader}
            <div className={styles.list}>{props.sidebar}</div>
            {props.sidebarFooter}
            {props.sidebarResize}
          </aside>
        )}
        <main className={styles.main} data-alone={!sidebarOpen || undefined}>
          {props.main}
        </main>
      </div>
    </div>
  );
}
