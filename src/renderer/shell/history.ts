import type { Route } from "@quillmere/schema/places.ts";

/** The places that a tab has shown, with the current one marked. */
export interface RouteHistory {
  /** Never empty. */
  entries: readonly Route[];
  index: number;
}

const MAX_ENTRIES = 100;

export const newHistory = (route: Route = { kind: "home" }): RouteHistory => ({
  entries: [route],
  index: 0,
});

export const currentRoute = ({ entries, index }: RouteHistory): Route =>
  entries[index] ?? { kind: "home" };

export const isSameRoute = (one: Route, other: Route): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

/** Goes on to a place; what lay ahead is forgotten. */
export function push(history: RouteHistory, route: Route): RouteHistory {
  if (isSameRoute(currentRoute(history), route)) return history;
  const entries = [...history.entries.slice(0, history.index + 1), route].slice(-MAX_ENTRIES);
  return { entries, index: entries.length - 1 };
}

/** Puts a place where the current one stands, without a step. */
export function replace(history: RouteHistory, route: Route): RouteHistory {
  if (isSameRoute(currentRoute(history), route)) return history;
  return { ...history, entries: history.entries.with(history.index, route) };
}

export const canGoBack = ({ index }: RouteHistory): boolean => index > 0;
export const canGoForward = ({ entries, index }: RouteHistory): boolean =>
  index < entries.length - 1;

export const back = (history: RouteHistory): RouteHistory =>
  canGoBack(history) ? { ...history, index: history.index - 1 } : history;

export const forward = (history: RouteHistory): RouteHistory =>
  canGoForward(history) ? { ...history, index: history.index + 1 } : history;
