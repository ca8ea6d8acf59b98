import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useSyncExternalStore,
} from "react";
import type { OpenTabs } from "./open-tabs.ts";
import { newTabHref, type TabsState } from "./tab-set.ts";
import type { TabMetaFields } from "./tabs-reducer.ts";

export interface TabsApi {
  state: TabsState;
  /** False for the moment in which the saved tabs are still read. */
  isRestored: boolean;
  activate: (id: string) => void;
  close: (id: string) => void;
  closeOthers: (id: string) => void;
  /** The latest closed tab, or the one at this place of the list. */
  reopen: (index?: number) => void;
  togglePin: (id: string) => void;
  move: (id: string, beforeId: string) => void;
  open: (href: string) => void;
  openInBackground: (href: string) => void;
  openNew: () => void;
  /** Sends a tab to another place. */
  replace: (id: string, href: string) => void;
  setMeta: (key: string, meta: TabMetaFields) => void;
  /** Its thing is deleted. */
  forget: (key: string) => void;
}

const TabsContext = createContext<TabsApi | null>(null);

/** Null where no window keeps tabs: callers then draw nothing. */
export const useTabs = (): TabsApi | null => useContext(TabsContext);

/** Hands the tabs of a window to everything in it, and keeps them saved meanwhile. */
export function TabsProvider({ tabs, children }: { tabs: OpenTabs; children: ReactNode }) {
  useEffect(() => {
    tabs.start();
    return () => tabs.stop();
  }, [tabs]);
  const { tabs: state, isRestored } = useSyncExternalStore(tabs.subscribe, tabs.view);
  const operations = useMemo(() => operationsOf(tabs), [tabs]);
  const api = useMemo(
    () => ({ state, isRestored, ...operations }),
    [state, isRestored, operations],
  );
  return <TabsContext value={api}>{children}</TabsContext>;
}

function operationsOf(tabs: OpenTabs): Omit<TabsApi, "state" | "isRestored"> {
  return {
    activate: (id) => tabs.apply({ type: "activate", id }),
    close: (id) => tabs.apply({ type: "close", id }),
    closeOthers: (id) => tabs.apply({ type: "closeOthers", id }),
    reopen: (index) => tabs.apply({ type: "reopen", index }),
    togglePin: (id) => tabs.apply({ type: "togglePin", id }),
    move: (id, beforeId) => tabs.apply({ type: "move", id, beforeId }),
    open: (href) => tabs.apply({ type: "navigate", href }),
    openInBackground: (href) => tabs.apply({ type: "navigate", href, background: true }),
    openNew: () => tabs.apply({ type: "navigate", href: newTabHref() }),
    replace: (id, href) => tabs.apply({ type: "replace", id, href }),
    setMeta: (key, meta) => tabs.apply({ type: "meta", key, ...meta }),
    forget: (key) => tabs.apply({ type: "gone", key }),
  };
}
