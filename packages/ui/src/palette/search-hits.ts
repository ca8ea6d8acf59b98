import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { agentIdentity } from "../marks/agents.ts";

export type HitType = SearchHit["type"];

/** The heading of each type, in the order of groups that match equally well. */
export const TYPE_LABEL: Record<HitType, string> = {
  issue: "Issues",
  session: "Sessions",
  decision: "Decisions and memory",
  ticket: "Tracker tickets",
  person: "People",
  agent: "Agents",
};

const TYPE_ORDER = ["issue", "session", "decision", "ticket", "person", "agent"] as const;

/** The kinds that Tab narrows the search to, one after the other. */
export const PALETTE_KINDS = ["issue", "session", "decision", "person"] as const;
export type PaletteKind = (typeof PALETTE_KINDS)[number];

/** The kind after this one; past either end the search is for everything again. */
export function nextKind(kind: PaletteKind | undefined, step: 1 | -1): PaletteKind | undefined {
  const at = kind ? PALETTE_KINDS.indexOf(kind) : -1;
  return PALETTE_KINDS[at + step];
}

export interface HitGroup {
  type: HitType;
  hits: SearchHit[];
}

/** One group for each type, the one with the best hit first. */
export function groupHits(hits: readonly SearchHit[], cap = Number.POSITIVE_INFINITY): HitGroup[] {
  const best = (group: HitGroup) => Math.max(...group.hits.map((hit) => hit.score));
  return TYPE_ORDER.map((type) => ({
    type,
    hits: hits.filter((hit) => hit.type === type).slice(0, cap),
  }))
    .filter((group) => group.hits.length > 0)
    .toSorted((one, other) => best(other) - best(one));
}

/** How well a name answers a query: 3 is the name itself, below 0 is no match. */
export function nameMatch(name: string, query: string): number {
  const wanted = query.trim().toLowerCase();
  const text = name.toLowerCase();
  if (wanted === "") return 0;
  if (text === wanted) return 3;
  if (text.startsWith(wanted)) return 2;
  const beginsWord = text.split(/[\s/]+/).some((word) => word.startsWith(wanted));
  if (beginsWord || text.includes(` ${wanted}`)) return 1;
  return text.includes(wanted) ? 0 : -1;
}

/** What stands beside a hit: a session's agent by its name, else the subtitle's words. */
export function subtitleText({ type, subtitle }: SearchHit): string {
  if (!subtitle) return "";
  return type === "session" ? agentIdentity(subtitle).name : subtitle.replaceAll("_", " ");
}
