import {
  type KeyStore,
  readStoredRecord,
  writeStoredJson,
} from "@quillmere/ui/live/stored-json.ts";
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

const prefsKey = (workspace: string) => `quillmere.desktop.nav.v1:${workspace}`;

export const isMorePlace = (value: unknown): value is MorePlace =>
  MORE.some((place) => place === value);

export function readPrefs(storage: KeyStore, workspace: string): NavPrefs {
  const { moreOpen, pinned } = readStoredRecord(storage, prefsKey(workspace));
  const places = Array.isArray(pinned) ? pinned.filter(isMorePlace) : [];
  return { moreOpen: moreOpen === true, pinned: [...new Set(places)] };
}

export function writePrefs(storage: KeyStore, workspace: string, prefs: NavPrefs): void {
  writeStoredJson(storage, prefsKey(workspace), prefs);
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
