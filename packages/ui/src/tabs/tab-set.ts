import { isViewId, KINDS, splitHref, type TabKind, viewTabKey } from "./tab-kinds.ts";

export interface Tab {
  id: string;
  /** Names what the tab shows, see `classify`. */
  key: string;
  kind: TabKind;
  href: string;
  pinned: boolean;
  title?: string;
  /** The object's short reference, such as an issue's. */
  idText?: string;
  /** The stamp of the agent whose mark the tab shows. */
  agent?: string;
}

export interface TabsState {
  /** In the order of the strip; pinned ones come first. */
  tabs: readonly Tab[];
  /** Null shows the welcome screen. */
  activeId: string | null;
  /** Lately closed, the newest first. */
  closed: readonly Tab[];
}

const MAX_CLOSED = 12;

const NO_TABS: TabsState = { tabs: [], activeId: null, closed: [] };

/** Whoever comes for the first time has no tabs: the place they arrive at opens the first. */
export const initialTabs = (): TabsState => NO_TABS;

export const pinnedFirst = (tabs: readonly Tab[]): Tab[] => [
  ...tabs.filter((tab) => tab.pinned),
  ...tabs.filter((tab) => !tab.pinned),
];

/** The newest first, and not more than are kept. */
export const keepClosed = (tabs: readonly Tab[]): Tab[] => tabs.slice(0, MAX_CLOSED);

export function activeTab({ tabs, activeId }: TabsState): Tab | undefined {
  return tabs.find((tab) => tab.id === activeId);
}

/** The tab so many places from the active one, round both ends. */
export function neighbour({ tabs, activeId }: TabsState, step: number): Tab | undefined {
  const from = Math.max(
    tabs.findIndex((tab) => tab.id === activeId),
    0,
  );
  return tabs.at((from + step) % tabs.length);
}

export const landingHref = (state: TabsState): string => activeTab(state)?.href ?? "/";

let tabsMade = 0;

export function newTabId(now: () => number = Date.now): string {
  tabsMade += 1;
  return `t${now().toString(36)}${tabsMade.toString(36)}`;
}

/** Each new tab has an address, and so a key, of its own. */
export const newTabHref = (id: string = newTabId()): string => `/new?tab=${encodeURIComponent(id)}`;

/** A stored tab set. A broken tab costs only itself; what is no set at all reads as none. */
export function parseStored(raw: string | null | undefined): TabsState | undefined {
  const stored = recordOf(raw);
  if (!stored) return undefined;
  const tabs = storedTabs(stored.tabs).filter(
    (tab, at, all) => all.findIndex(({ id, key }) => id === tab.id || key === tab.key) === at,
  );
  const active = tabs.find((tab) => tab.id === stored.activeId) ?? tabs[0];
  return {
    tabs: pinnedFirst(tabs),
    activeId: active?.id ?? null,
    closed: keepClosed(storedTabs(stored.closed)),
  };
}

function recordOf(raw: string | null | undefined): Partial<Record<string, unknown>> | undefined {
  try {
    const value: unknown = JSON.parse(raw ?? "");
    return typeof value === "object" && value !== null ? { ...value } : undefined;
  } catch {
    return undefined;
  }
}

const storedTabs = (list: unknown): Tab[] =>
  Array.isArray(list) ? list.filter(isTab).map(upgraded) : [];

export function isTab(value: unknown): value is Tab {
  if (typeof value !== "object" || value === null) return false;
  const { id, key, kind, href, pinned, title, idText, agent }: Partial<Record<string, unknown>> = {
    ...value,
  };
  return (
    [id, key, kind, href].every((field) => typeof field === "string") &&
    KINDS.some((known) => known === kind) &&
    String(href).startsWith("/") &&
    typeof pinned === "boolean" &&
    [title, idText, agent].every((field) => field === undefined || typeof field === "string")
  );
}

/** Older versions had the issues list at "/", and saved views as plain pages. */
function upgraded(tab: Tab): Tab {
  if (tab.kind === "issues" && (tab.href === "/" || tab.href.startsWith("/?"))) {
    return { ...tab, href: `/issues${splitHref(tab.href)[1]}` };
  }
  const view = tab.kind === "page" ? /^page:\/views\/([^/]+)$/.exec(tab.key)?.[1] : undefined;
  if (!isViewId(view)) return tab;
  return { ...tab, key: viewTabKey(view), kind: "view", title: undefined };
}
