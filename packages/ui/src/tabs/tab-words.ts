import { defaultTitle } from "./tab-kinds.ts";
import type { Tab } from "./tab-set.ts";

export const titleOf = (tab: Tab): string => tab.title || defaultTitle(tab);

/** Its reference and its title, as assistive technology and tooltips say it. */
export const tabLabel = (tab: Tab): string => `${tab.idText ?? ""} ${titleOf(tab)}`.trim();

/** The tabs whose reference or title has the query in it. A blank query finds all. */
export function findTabs(tabs: readonly Tab[], query: string): readonly Tab[] {
  const wanted = query.trim().toLowerCase();
  return tabs.filter((tab) => `${tab.idText ?? ""} ${titleOf(tab)}`.toLowerCase().includes(wanted));
}
