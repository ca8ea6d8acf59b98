import type { Route } from "@quillmere/schema/places.ts";
import { type Visit, VisitContext } from "@quillmere/ui/screen/visit.ts";
import { useTabMeta } from "@quillmere/ui/tabs/tab-meta.ts";
import type { TabMetaFields } from "@quillmere/ui/tabs/tabs-reducer.ts";
import { createContext, useCallback, useContext, useMemo, useSyncExternalStore } from "react";
import type { Bridge } from "../../shared/bridge.ts";
import { hrefFor } from "../../shared/routes.ts";
import type { ShellState } from "../../shared/shell-state.ts";
import type { DesktopApi } from "../lib/procedures.ts";
import { keyOf } from "./navigation.ts";
import type { Sidebar } from "./use-sidebar-state.ts";
import type { PlacesView, WindowPlaces } from "./window-places.ts";

export interface ShellContextValue {
  bridge: Bridge;
  api: DesktopApi;
  places: WindowPlaces;
}

/** What stays as it is while a workspace is on screen. What changes has a context of its own. */
export const ShellContext = createContext<ShellContextValue | null>(null);
export const ShellStateContext = createContext<ShellState | null>(null);
export const SidebarContext = createContext<Sidebar | null>(null);

function inShell<Value>(value: Value | null): Value {
  if (value === null) throw new Error("Shell hooks must be used inside <ShellProvider>.");
  return value;
}

/** The shell state as the background process published it last. */
export const useShell = (): ShellState => inShell(useContext(ShellStateContext));

export const useBridge = (): Bridge => inShell(useContext(ShellContext)).bridge;

/** Calls procedures of the backend on show: `api.query("sessions.list", { … })`. */
export const useApi = (): DesktopApi => inShell(useContext(ShellContext)).api;

function usePlaces<Value>(select: (view: PlacesView) => Value): Value {
  const { places } = inShell(useContext(ShellContext));
  return useSyncExternalStore(places.subscribe, () => select(places.view()));
}

/** What the active tab shows. The same value stays while the place is the same. */
export const useRoute = (): Route => usePlaces((view) => view.route);

/** Tells, after a wait, what the active tab shows by then. */
export function useRouteNow(): () => Route {
  const { places } = inShell(useContext(ShellContext));
  return useCallback(() => places.view().route, [places]);
}

/** Another one for each place, however its address changes. */
export function usePlace(): string | undefined {
  const { places } = inShell(useContext(ShellContext));
  return useSyncExternalStore(places.subscribe, places.place);
}

export function useShownVisit(): Visit {
  const { places } = inShell(useContext(ShellContext));
  return useSyncExternalStore(places.subscribe, places.visit);
}

export type Navigate = WindowPlaces["navigate"] &
  Pick<WindowPlaces, "open" | "back" | "forward" | "settleIssue"> &
  Pick<PlacesView, "canGoBack" | "canGoForward">;

/** Tells, after a wait, whether the person has left the screen of the caller meanwhile. */
export function useHasLeft(): () => boolean {
  const { places } = inShell(useContext(ShellContext));
  const visit = useContext(VisitContext);
  return useCallback(() => visit !== undefined && visit !== places.visit(), [places, visit]);
}

/**
 * `navigate(route)` moves the active tab on, `navigate.open(route)` gives the place a tab of its own.
 * A route of kind "new" opens the New session dialog by both.
 *
 * A screen may navigate after a long wait. Who has left it by then stays where they are: the active tab
 * does not move, and a tab of its own opens behind it.
 */
export function useNavigate(): Navigate {
  const { places } = inShell(useContext(ShellContext));
  const hasLeft = useHasLeft();
  const canGoBack = usePlaces((view) => view.canGoBack);
  const canGoForward = usePlaces((view) => view.canGoForward);
  return useMemo(() => {
    const navigate: WindowPlaces["navigate"] = (route, options) => {
      if (!hasLeft()) places.navigate(route, options);
      else if (options?.newTab) places.navigate(route, { newTab: true, background: true });
    };
    const { back, forward, settleIssue } = places;
    return Object.assign(navigate, {
      open: (route: Route) => (hasLeft() ? navigate(route, { newTab: true }) : places.open(route)),
      back,
      forward,
      settleIssue,
      canGoBack,
      canGoForward,
    });
  }, [places, hasLeft, canGoBack, canGoForward]);
}

export function useSidebar(): Pick<Sidebar, "open" | "toggle" | "width"> {
  return inShell(useContext(SidebarContext));
}

/** For the edge that resizes the sidebar alone. */
export function useSidebarResize(): Pick<Sidebar, "width" | "preview" | "save"> {
  return inShell(useContext(SidebarContext));
}

/** For whoever draws the New session dialog. */
export function useNewSessionDialog() {
  const { places } = inShell(useContext(ShellContext));
  const request = usePlaces((view) => view.newSession);
  return { request, close: places.closeNewSession, host: places.hostNewSession };
}

/** Names the tab of the place on show. Without a title its name stays. */
export function useTabTitle({ title, idText, agent }: TabMetaFields): void {
  const key = keyOf(hrefFor(useRoute()));
  useTabMeta({ tabKey: title ? key : undefined, title, idText, agent });
}
