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
  isPressed?: (press: KeyboardEvent) => boolean;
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

export interface SearchState {
  /** What the last search found, and for which words. Undefined before the first answer. */
  answer: { query: string; hits: readonly SearchHit[] } | undefined;
  /** The search has been out for a while. */
  searching: boolean;
  /** The last search failed. */
  error: boolean;
}

export interface PaletteContent extends SearchState {
  query: string;
  kind: PaletteKind | undefined;
  items: readonly PaletteItem[];
}

/** Everything to choose from, in the order on screen. */
export function paletteSections(content: PaletteContent): PaletteSection[] {
  const { items } = content;
  return [
    ...itemSections(
      items.filter((item) => item.lead),
      "lead",
    ),
    ...groupHits(hitsOnShow(content), HITS_PER_TYPE).map(({ type, hits }) => ({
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

function hitsOnShow({ query, kind, answer }: PaletteContent): SearchHit[] {
  if (query.trim() === "" || !answer) return [];
  return answer.hits.filter((hit) => !kind || hit.type === kind);
}

function itemSections(items: readonly PaletteItem[], part: string): PaletteSection[] {
  const groups = Map.groupBy(items, (item) => item.group);
  return [...groups].map(([heading, members]) => ({
    id: `${part} ${heading}`,
    heading,
    rows: members.map((item) => ({ id: item.id, item })),
  }));
}

/** What the palette says above its rows, if anything. */
export function paletteStatus(content: PaletteContent, assistantKeys: string): string | undefined {
  const { query, answer, searching, error, items } = content;
  if (error) return "Search is not answering. Try again in a moment.";
  if (!answer) return searching ? "Searching" : undefined;
  const hasRows = hitsOnShow(content).length > 0 || items.some((item) => item.lead);
  if (query.trim() === "" || hasRows) return undefined;
  const keys = assistantKeys && ` (${assistantKeys})`;
  return `No matches for “${answer.query}”. Ask Wendrel instead${keys}.`;
}
