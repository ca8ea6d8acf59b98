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
  /** The panel is at this place now. */
  arrive: (href: string) => void;
  /** The panel goes to where another workspace was left. */
  switchWorkspace: (workspace: string) => void;
  /** The panel is in another workspace already. */
  followWorkspace: (workspace: string) => void;
}

const TabsContext = createContext<TabsApi | null>(null);

/** Null where no window keeps tabs: callers then draw nothing. */
export const useTabs = (): TabsApi | null => useContext(TabsContext);

/** Tells the tabs where the panel is, for an app that has its own addresses. */
export function useTabsArrival(): TabsApi["arrive"] {
  const tabs = useTabs();
  if (!tabs) throw new Error("useTabsArrival must be used inside <TabsProvider>.");
  return tabs.arrive;
}

/** Hands the tabs of a window to everything in it, and keeps them saved meanwhile. */
export function TabsProvider({ tabs, children }: { tabs: OpenTabs; children: ReactNode }) {
  useEffect(() => {
    const press = (event: KeyboardEvent) => tabs.press(event);
    tabs.start();
    window.addEventListener("keydown", press);
    return () => {
      window.removeEventListener("keydown", press);
      tabs.stop();
    };
  }, [tabs]);
  const { tabs: state, isRestored } = useSyncExternalStore(tabs.subscribe, tabs.view, tabs.view);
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
    arrive: (href) => tabs.arrive(href),
    switchWorkspace: (workspace) => tabs.switchWorkspace(workspace),
    followWorkspace: (workspace) => tabs.followWorkspace(workspace),
  };
}
