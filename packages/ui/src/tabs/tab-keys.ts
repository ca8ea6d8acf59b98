import { activeTab, neighbour, newTabHref, type TabsState } from "./tab-set.ts";
import type { TabAction } from "./tabs-reducer.ts";

/** What a key press asks of the tabs. */
export type TabKey =
  | { type: "reopen" | "new" | "close" }
  /** To the tab at this place, counted from 0. */
  | { type: "jump"; index: number | "last" }
  /** So many places on, round both ends. */
  | { type: "step"; step: number };

/** What to do for it; undefined where there is no such tab. */
export function actionOfKey(key: TabKey, state: TabsState): TabAction | undefined {
  switch (key.type) {
    case "reopen":
      return { type: "reopen" };
    case "new":
      return { type: "navigate", href: newTabHref() };
    case "close":
      return { type: "close", id: activeTab(state)?.id ?? "" };
    case "jump":
      return activated(key.index === "last" ? state.tabs.at(-1) : state.tabs[key.index]);
    case "step":
      return activated(neighbour(state, key.step));
  }
}

const activated = (tab: { id: string } | undefined): TabAction | undefined =>
  tab && { type: "activate", id: tab.id };
