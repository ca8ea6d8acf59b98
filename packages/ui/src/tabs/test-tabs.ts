import { classifyHref } from "./tab-kinds.ts";
import { activeTab, type Tab, type TabsState } from "./tab-set.ts";

/**
 * A tab set in a small notation: "!inbox issues/i1* | home" has a pinned Inbox, an issue that is
 * active, and Home among the closed ones. Each tab's id is its path.
 */
export function tabSet(text: string): TabsState {
  const [open = "", closed = ""] = text.split("|");
  const words = open.split(" ").filter(Boolean);
  const active = words.find((word) => word.endsWith("*"));
  return {
    tabs: words.map(tabOf),
    activeId: active ? tabOf(active).id : null,
    closed: closed.split(" ").filter(Boolean).map(tabOf),
  };
}

function tabOf(word: string): Tab {
  const id = word.replace(/^!|\*$/g, "");
  const href = `/${id}`;
  const place = classifyHref(href);
  if (!place) throw new Error(`${href} is never a tab.`);
  return { id, href, pinned: word.startsWith("!"), ...place };
}

/** The set in the same notation, by the tabs' addresses. */
export function textOf(state: TabsState): string {
  const active = activeTab(state);
  const word = (tab: Tab) =>
    `${tab.pinned ? "!" : ""}${tab.href.slice(1)}${tab === active ? "*" : ""}`;
  const open = state.tabs.map(word).join(" ");
  return state.closed.length > 0 ? `${open} | ${state.closed.map(word).join(" ")}` : open;
}
