import type { Route } from "@quillmere/schema/places.ts";
import { classifyHref } from "@quillmere/ui/tabs/tab-kinds.ts";
import { activeTab, type Tab, type TabsState } from "@quillmere/ui/tabs/tab-set.ts";
import type { TabAction } from "@quillmere/ui/tabs/tabs-reducer.ts";
import { hrefFor, routeForHref } from "../../shared/routes.ts";
import { currentRoute, newHistory, push, type RouteHistory, replace } from "./history.ts";

/** By tab id. They live as long as the tab set is on screen, and are never saved. */
export type Histories = ReadonlyMap<string, RouteHistory>;

export interface NavigateOptions {
  newTab?: boolean;
  /** With `newTab`: the window stays where it is. */
  background?: boolean;
  /** The step leaves no trace: a screen that tidies its own address. */
  replace?: boolean;
}

/** What a step does to the tabs, and the history that it leaves. */
export interface Step {
  tabs: TabAction;
  remember?: { tabId: string; history: RouteHistory };
}

/** A tab that was sent elsewhere from outside its history starts over. */
export function historyOf(tab: Tab | undefined, saved: Histories): RouteHistory {
  if (!tab) return newHistory();
  const history = saved.get(tab.id);
  if (history && hrefFor(currentRoute(history)) === tab.href) return history;
  return newHistory(routeForHref(tab.href));
}

/** The key of the tab that a place belongs to. */
export const keyOf = (href: string): string | undefined => classifyHref(href)?.key;

/** Who asks for something by another of its names is led to the tab that it has. */
export function knownRoute(route: Route, tabs: readonly Tab[] = []): Route {
  if (route.kind === "shared-session") return { ...route, owner: knownOwner(route, tabs) };
  if (route.kind !== "issue") return route;
  const ref = route.id.toUpperCase();
  const tab = tabs.find(({ kind, idText }) => kind === "issue" && idText === ref);
  const known = tab && routeForHref(tab.href);
  return known?.kind === "issue" ? { ...route, id: known.id } : route;
}

/** Teammates run their sessions under the id that they have in the team, and publish under another. */
function knownOwner(
  { id, owner }: Extract<Route, { kind: "shared-session" }>,
  tabs: readonly Tab[],
): string {
  const owners = tabs.flatMap(({ href }) => {
    const open = routeForHref(href);
    return open.kind === "shared-session" && open.id === id ? [open.owner] : [];
  });
  return owners.includes(owner) ? owner : (owners[0] ?? owner);
}

export function stepTo(
  state: TabsState,
  histories: Histories,
  route: Route,
  options: NavigateOptions = {},
): Step {
  const href = hrefFor(route);
  const active = activeTab(state);
  if (options.newTab || !active) {
    const background = options.newTab && options.background;
    return { tabs: { type: "navigate", href, background } };
  }
  const tabs: TabAction = { type: "replace", id: active.id, href };
  if (options.replace) {
    const history = replace(historyOf(active, histories), route);
    return { tabs, remember: { tabId: active.id, history } };
  }
  const holder = state.tabs.find((tab) => tab !== active && tab.key === keyOf(href)) ?? active;
  return {
    tabs,
    remember: { tabId: holder.id, history: push(historyOf(holder, histories), route) },
  };
}

/** One step in the active tab's own history; nothing when there is none to take. */
export function stepInHistory(
  state: TabsState,
  histories: Histories,
  move: (history: RouteHistory) => RouteHistory,
): Step | undefined {
  const active = activeTab(state);
  const before = historyOf(active, histories);
  const history = move(before);
  if (!active || history === before) return undefined;
  const href = hrefFor(currentRoute(history));
  return {
    tabs: { type: "replace", id: active.id, href },
    remember: { tabId: active.id, history },
  };
}
