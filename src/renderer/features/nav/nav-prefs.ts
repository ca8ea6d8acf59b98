import type { Destination } from "../../../shared/destinations.ts";

const DAILY = ["home", "wendrel", "inbox", "issues", "sessions", "knowledge"] as const;

/** The places behind More, in its order. Each can be pinned above it. */
const MORE = ["projects", "teams", "people", "views", "agents"] as const;
export type MorePlace = (typeof MORE)[number];

/** How the rail of one workspace is arranged. */
export interface NavPrefs {
  moreOpen: boolean;
  /** In the order in which they were pinned. */
  pinned: readonly MorePlace[];
}

const DEFAULT_PREFS: NavPrefs = { moreOpen: false, pinned: [] };

const prefsKey = (workspace: string) => `quillmere.desktop.nav.v1:${workspace}`;

export const isMorePlace = (value: unknown): value is MorePlace =>
  MORE.some((place) => place === value);

export function readPrefs(storage: Pick<Storage, "getItem">, workspace: string): NavPrefs {
  try {
    const stored = JSON.parse(storage.getItem(prefsKey(workspace)) ?? "{}");
    const pinned = Array.isArray(stored.pinned) ? stored.pinned.filter(isMorePlace) : [];
    return { moreOpen: stored.moreOpen === true, pinned: [...new Set<MorePlace>(pinned)] };
  } catch {
    return DEFAULT_PREFS;
  }
}

export function writePrefs(
  storage: Pick<Storage, "setItem">,
  workspace: string,
  prefs: NavPrefs,
): void {
  try {
    storage.setItem(prefsKey(workspace), JSON.stringify(prefs));
  } catch {
    // It holds until the window closes.
  }
}

export function togglePin(prefs: NavPrefs, place: Destination): NavPrefs {
  if (!isMorePlace(place)) return prefs;
  const others = prefs.pinned.filter((one) => one !== place);
  const isPinned = others.length < prefs.pinned.length;
  return { ...prefs, pinned: isPinned ? others : [...others, place] };
}

export function navRows({ pinned }: Pick<NavPrefs, "pinned">): {
  top: Destination[];
  more: Destination[];
} {
  return {
    top: [...DAILY, ...pinned],
    more: MORE.filter((place) => !pinned.includes(place)),
  };
}
