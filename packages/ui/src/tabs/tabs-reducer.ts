import { classifyHref, splitHref } from "./tab-kinds.ts";
import {
  activeTab,
  keepClosed,
  newTabId,
  pinnedFirst,
  type Tab,
  type TabsState,
} from "./tab-set.ts";

/** What a page says about itself; the tab shows it. */
export type TabMetaFields = Pick<Tab, "title" | "idText" | "agent">;

export type TabAction =
  /** To the tab of this place, which is made when there is none. */
  | { type: "navigate"; href: string; background?: boolean; makeId?: () => string }
  | { type: "activate"; id: string }
  | { type: "close"; id: string }
  | { type: "closeOthers"; id: string }
  /** `index` counts the closed tabs from the latest. */
  | { type: "reopen"; index?: number; makeId?: () => string }
  | { type: "togglePin"; id: string }
  | { type: "move"; id: string; beforeId: string }
  /** The tab goes to another place, unless that has a tab already. */
  | { type: "replace"; id: string; href: string }
  | ({ type: "meta"; key: string } & TabMetaFields)
  /** The key turned out to name what has its page at this path: one tab is left for both. */
  | { type: "same"; key: string; path: string }
  /** What the key names is deleted: it has no tab any more, and none to reopen. */
  | { type: "gone"; key: string };

type ActionOf<Type extends TabAction["type"]> = Extract<TabAction, { type: Type }>;

/** The next set. The very same one means that nothing changed. */
export function tabsReducer(state: TabsState, action: TabAction): TabsState {
  switch (action.type) {
    case "navigate":
      return navigate(state, action);
    case "activate":
      return state.tabs.some((tab) => tab.id === action.id) ? activated(state, action.id) : state;
    case "close":
      return close(state, action);
    case "closeOthers":
      return closeOthers(state, action);
    case "reopen":
      return reopen(state, action);
    case "togglePin":
      return togglePin(state, action);
    case "move":
      return move(state, action);
    case "replace":
      return replace(state, action);
    case "meta":
      return describe(state, action);
    case "same":
      return unite(state, action);
    case "gone":
      return forget(state, action);
  }
}

const activated = (state: TabsState, activeId: string | null): TabsState =>
  state.activeId === activeId ? state : { ...state, activeId };

function navigate(state: TabsState, action: ActionOf<"navigate">): TabsState {
  const { href, background = false, makeId = newTabId } = action;
  const place = classifyHref(href);
  if (!place) {
    const isWelcome = splitHref(href)[0] === "/" && !background;
    return isWelcome ? activated(state, null) : state;
  }
  // A "New tab" gives way to what is picked in it.
  const active = activeTab(state);
  const isPicked = !background && active?.kind === "new" && place.kind !== "new";
  const picker = isPicked ? active : undefined;

  const open = state.tabs.find((tab) => tab.key === place.key);
  if (open) {
    const next = withTab(state, open, { ...open, href });
    const tabs = picker ? next.tabs.filter((tab) => tab !== picker) : next.tabs;
    if (background) return next;
    return activated(tabs === next.tabs ? next : { ...next, tabs }, open.id);
  }

  const made: Tab = { id: makeId(), ...place, href, pinned: false };
  const tabs = picker
    ? pinnedFirst(state.tabs.map((tab) => (tab === picker ? made : tab)))
    : state.tabs.toSpliced(placeForNew(state), 0, made);
  return { ...state, tabs, activeId: background ? state.activeId : made.id };
}

/** Behind the active tab, and never among the pinned ones. */
function placeForNew({ tabs, activeId }: TabsState): number {
  const pinned = tabs.filter((tab) => tab.pinned).length;
  return Math.max(tabs.findIndex((tab) => tab.id === activeId) + 1, pinned);
}

function withTab(state: TabsState, tab: Tab, next: Tab): TabsState {
  if (tab.href === next.href && tab.key === next.key) return state;
  return { ...state, tabs: state.tabs.map((one) => (one === tab ? next : one)) };
}

function close(state: TabsState, { id }: ActionOf<"close">): TabsState {
  const at = state.tabs.findIndex((tab) => tab.id === id);
  const tab = state.tabs[at];
  if (!tab || tab.pinned) return state;
  const tabs = state.tabs.toSpliced(at, 1);
  const neighbour = tabs[at] ?? tabs[at - 1];
  return {
    tabs,
    activeId: state.activeId === id ? (neighbour?.id ?? null) : state.activeId,
    closed: keepClosed([tab, ...state.closed]),
  };
}

function closeOthers(state: TabsState, { id }: ActionOf<"closeOthers">): TabsState {
  const others = state.tabs.filter((tab) => tab.id !== id && !tab.pinned);
  if (others.length === 0 || !state.tabs.some((tab) => tab.id === id)) return state;
  return {
    tabs: state.tabs.filter((tab) => !others.includes(tab)),
    activeId: id,
    closed: keepClosed([...others.toReversed(), ...state.closed]),
  };
}

function reopen(state: TabsState, action: ActionOf<"reopen">): TabsState {
  const { index = 0, makeId = newTabId } = action;
  const tab = state.closed[index];
  if (!tab) return state;
  const closed = state.closed.toSpliced(index, 1);
  const open = state.tabs.find(({ key }) => key === tab.key);
  if (open) return { ...state, closed, activeId: open.id };
  const revived = { ...tab, id: makeId(), pinned: false };
  return { tabs: [...state.tabs, revived], activeId: revived.id, closed };
}

function togglePin(state: TabsState, { id }: ActionOf<"togglePin">): TabsState {
  if (!state.tabs.some((tab) => tab.id === id)) return state;
  const tabs = state.tabs.map((tab) => (tab.id === id ? { ...tab, pinned: !tab.pinned } : tab));
  return { ...state, tabs: pinnedFirst(tabs) };
}

/** A tab stays on its side, among the pinned or the others. */
function move(state: TabsState, { id, beforeId }: ActionOf<"move">): TabsState {
  const tab = state.tabs.find((one) => one.id === id);
  const before = state.tabs.findIndex((one) => one.id === beforeId);
  const isThere = state.tabs[before] === tab || state.tabs[before - 1] === tab;
  if (!tab || isThere || state.tabs[before]?.pinned !== tab.pinned) return state;
  const from = state.tabs.indexOf(tab);
  const tabs = state.tabs.toSpliced(from, 1).toSpliced(before - (from < before ? 1 : 0), 0, tab);
  return { ...state, tabs };
}

function replace(state: TabsState, { id, href }: ActionOf<"replace">): TabsState {
  const tab = state.tabs.find((one) => one.id === id);
  const place = classifyHref(href);
  if (!tab || !place) return state;
  const holder = state.tabs.find((one) => one.key === place.key && one !== tab) ?? tab;
  const next =
    holder.key === place.key
      ? { ...holder, href }
      : { id: tab.id, pinned: tab.pinned, href, ...place };
  return activated(withTab(state, holder, next), holder.id);
}

/** The tab on show stays where it is. */
function unite(state: TabsState, { key, path }: ActionOf<"same">): TabsState {
  const place = classifyHref(path);
  const tab = state.tabs.find((one) => one.key === key);
  if (!tab || !place || place.key === key) return state;
  const settled: Tab = { ...tab, ...place, href: `${path}${splitHref(tab.href)[1]}` };
  const holder = state.tabs.find((one) => one.key === place.key);
  const isKept = !holder || tab.id === state.activeId;
  const [kept, double] = isKept ? [settled, holder] : [holder, settled];
  const pinned = kept.pinned || double?.pinned === true;
  const tabs = state.tabs
    .filter(({ id }) => id !== double?.id)
    .map((one) => (one.id === kept.id ? { ...double, ...kept, pinned } : one));
  return { ...state, tabs: pinnedFirst(tabs) };
}

function forget(state: TabsState, { key }: ActionOf<"gone">): TabsState {
  const isOther = (tab: Tab) => tab.key !== key;
  if ([...state.tabs, ...state.closed].every(isOther)) return state;
  const at = state.tabs.findIndex((tab) => tab.key === key);
  const tabs = state.tabs.filter(isOther);
  const isShown = activeTab(state)?.key === key;
  const activeId = isShown ? ((tabs[at] ?? tabs[at - 1])?.id ?? null) : state.activeId;
  return { tabs, activeId, closed: state.closed.filter(isOther) };
}

function describe(state: TabsState, action: ActionOf<"meta">): TabsState {
  const { key, title, idText, agent } = action;
  const isStale = (tab: Tab) =>
    tab.key === key && (tab.title !== title || tab.idText !== idText || tab.agent !== agent);
  if (!state.tabs.some(isStale)) return state;
  return {
    ...state,
    tabs: state.tabs.map((tab) => (isStale(tab) ? { ...tab, title, idText, agent } : tab)),
  };
}
