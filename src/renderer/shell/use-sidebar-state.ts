import { useCallback, useEffect, useMemo, useState } from "react";
import type { Bridge } from "../../shared/bridge.ts";
import { clampSidebarWidth, type ShellState } from "../../shared/shell-state.ts";

/** A narrower window, in px, has no room for the sidebar. */
const NARROW = 960;

export interface Sidebar {
  open: boolean;
  toggle: () => void;
  /** In px. */
  width: number;
  /** Shows a width without saving it; nothing ends that. */
  preview: (width: number | undefined) => void;
  save: (width: number) => void;
}

export interface SidebarOptions {
  bridge: Pick<Bridge, "shell">;
  savedWidth: number;
  onState: (state: ShellState) => void;
}

export function useSidebarState({ bridge, savedWidth, onState }: SidebarOptions): Sidebar {
  const { open, toggle } = useResponsiveSidebar();
  const [live, setLive] = useState<number>();
  const width = live ?? savedWidth;
  return useMemo(() => {
    const preview = (next: number | undefined) =>
      setLive(next === undefined ? undefined : clampSidebarWidth(next));
    const save = (next: number) => {
      const chosen = clampSidebarWidth(next);
      setLive(chosen);
      bridge.shell.setSidebarWidth(chosen).then(
        (state) => {
          onState(state);
          setLive((now) => (now === chosen ? undefined : now));
        },
        // The width stays for as long as the window does.
        () => {},
      );
    };
    return { open, toggle, width, preview, save };
  }, [open, toggle, width, bridge, onState]);
}

export interface SidebarVisibility {
  open: boolean;
  /** It was open when the window got too narrow for it, and comes back with the room. */
  hiddenByWidth: boolean;
}

export const firstVisibility = (windowWidth: number): SidebarVisibility => ({
  open: windowWidth >= NARROW,
  hiddenByWidth: windowWidth < NARROW,
});

export function visibilityAfterResize(
  { open, hiddenByWidth }: SidebarVisibility,
  before: number,
  after: number,
): SidebarVisibility | undefined {
  const isNarrow = after < NARROW;
  if (isNarrow === before < NARROW) return undefined;
  return isNarrow
    ? { open: false, hiddenByWidth: open }
    : { open: open || hiddenByWidth, hiddenByWidth: false };
}

/** The sidebar makes room in a narrow window, but the person's own choice stays. */
function useResponsiveSidebar(): Pick<Sidebar, "open" | "toggle"> {
  const [{ open }, setVisibility] = useState(() => firstVisibility(window.innerWidth));
  useEffect(() => {
    let width = window.innerWidth;
    const onResize = () => {
      const before = width;
      width = window.innerWidth;
      setVisibility((now) => visibilityAfterResize(now, before, width) ?? now);
    };
    window.addEventListener("resize", onResize);
    return () => window.removeEventListener("resize", onResize);
  }, []);
  const toggle = useCallback(
    () => setVisibility((now) => ({ open: !now.open, hiddenByWidth: false })),
    [],
  );
  return { open, toggle };
}
