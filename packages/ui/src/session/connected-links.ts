import type { GraphNeighbor } from "@quillmere/schema/procedures/graph.ts";
import { GitCommitHorizontal, type LucideIcon, Milestone, SquareCheck, Ticket } from "lucide-react";
import { truncate } from "../format/text.ts";
import { issueHref } from "../links/hrefs.ts";
import { githubCommitUrl } from "./github-commit.ts";
import { searchHref } from "./work-link.ts";

const MAX_DETAIL = 72;
const KNOWLEDGE: ReadonlySet<string> = new Set([
  "Decision",
  "Process",
  "Commitment",
  "OwnershipClaim",
]);

/** Something that an object is linked to, as a page shows it. */
export interface ConnectedLink {
  key: string;
  icon: LucideIcon;
  label: string;
  detail?: string;
  /** None: there is nothing to open. */
  href?: string;
  /** It leaves the app. */
  external?: boolean;
  /** Of a commit without a public page. */
  sha?: string;
}

/** The neighbours that a page can show, without those that it names already. */
export function toLinks(
  neighbors: readonly GraphNeighbor[],
  leftOut: readonly string[] = [],
): ConnectedLink[] {
  const links = new Map<string, ConnectedLink>();
  for (const neighbor of neighbors) {
    const link = links.has(neighbor.neighborId) ? undefined : linkOf(neighbor, leftOut);
    if (link) links.set(neighbor.neighborId, { key: neighbor.neighborId, ...link });
  }
  return [...links.values()];
}

function linkOf(
  neighbor: GraphNeighbor,
  leftOut: readonly string[],
): Omit<ConnectedLink, "key"> | undefined {
  const { neighborId, neighborType, neighborSourceId, neighborAttributes } = neighbor;
  const text = (name: string) => {
    const value = neighborAttributes[name];
    return typeof value === "string" && value !== "" ? value : undefined;
  };
  const isNew = (ref: string | null | undefined): ref is string => !!ref && !leftOut.includes(ref);
  if (neighborType === "Item") {
    const ref = text("ref");
    if (!isNew(ref)) return undefined;
    const href = issueHref({ entityId: neighborId });
    return { icon: SquareCheck, label: ref, detail: text("title"), href };
  }
  if (neighborType === "Ticket") {
    if (!isNew(neighborSourceId)) return undefined;
    const url = text("url");
    const to = url ? { href: url, external: true } : { href: searchHref(neighborSourceId) };
    return { icon: Ticket, label: neighborSourceId, detail: text("title"), ...to };
  }
  if (neighborType === "Commit") {
    const sha = text("sha");
    const href = githubCommitUrl(sha, text("remoteUrl"), text("repo"));
    const message = text("message");
    return {
      icon: GitCommitHorizontal,
      label: sha?.slice(0, 8) ?? "commit",
      detail: message && truncate(message, MAX_DETAIL),
      ...(href ? { href, external: true } : { sha }),
    };
  }
  const statement = text("statement");
  if (!KNOWLEDGE.has(neighborType) || !statement) return undefined;
  return {
    icon: Milestone,
    label: neighborType,
    detail: truncate(statement, MAX_DETAIL),
    href: `/knowledge#${neighborSourceId ?? ""}`,
  };
}
