import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import type { PaletteIconName } from "./palette-icon.tsx";
import { groupHits, type PaletteKind, TYPE_LABEL } from "./search-hits.ts";

const HITS_PER_TYPE = 5;

export interface PaletteItem {
  id: string;
  /** The heading it stands under. */
  group: string;
  label: string;
  icon: PaletteIconName;
  /** The agent of a session, whose mark is then shown. */
  agent?: string;
  /** The key that does the same. */
  hint?: string;
  /** It stands above what the search found. */
  lead?: boolean;
  testId?: string;
  run: (newTab: boolean) => void;
}

export type PaletteRow = { id: string; item: PaletteItem } | { id: string; hit: SearchHit };

export interface PaletteSection {
  id: string;
  heading: string;
  rows: PaletteRow[];
}

export interface PaletteContent {
  query: string;
  kind: PaletteKind | undefined;
  /** Undefined until the search has answered. */
  hits: readonly SearchHit[] | undefined;
  items: readonly PaletteItem[];
}

/** Everything to choose from, in the order on screen. */
export function paletteSections({ query, kind, hits, items }: PaletteContent): PaletteSection[] {
  const isSearch = query.trim() !== "";
  const shown = isSearch && hits ? hits.filter((hit) => !kind || hit.type === kind) : [];
  return [
    ...itemSections(
      items.filter((item) => item.lead),
      "lead",
    ),
    ...groupHits(shown, HITS_PER_TYPE).map(({ type, hits }) => ({
      id: type,
      heading: TYPE_LABEL[type],
      rows: hits.map((hit) => ({ id: `${type} ${hit.id}`, hit })),
    })),
    ...itemSections(
      items.filter((item) => !item.lead),
      "more",
    ),
  ];
}

function itemSections(items: readonly PaletteItem[], part: string): PaletteSection[] {
  const groups = Map.groupBy(items, (item) => item.group);
  return [...groups].map(([heading, members]) => ({
    id: `${part} ${heading}`,
    heading,
    rows: members.map((item) => ({ id: item.id, item })),
  }));
}

export interface SearchState {
  searching: boolean;
  /** The last search failed. */
  error: boolean;
}

/** What the palette says above its rows, if anything. */
export function paletteStatus(
  { query, hits, items, kind }: PaletteContent,
  { searching, error }: SearchState,
  assistantKeys: string,
): string | undefined {
  if (error) return "Search is not answering. Try again in a moment.";
  if (searching) return hits ? undefined : "Searching";
  const hasFound = !hits || hits.some((hit) => !kind || hit.type === kind);
  if (query.trim() === "" || hasFound || items.some((item) => item.lead)) return undefined;
  const keys = assistantKeys && ` (${assistantKeys})`;
  return `No matches for “${query.trim()}”. Ask Wendrel instead${keys}.`;
}
