import { hasChanged } from "@quillmere/changes/file-summaries.ts";
import type { DistilledClaim } from "@quillmere/schema/distillate.ts";
import type { SessionChangesAnswer } from "@quillmere/schema/procedures/session-changes.ts";
import type { SessionDetail, WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import { plural } from "@quillmere/schema/words.ts";
import { type Conclusion, okDistillate } from "./conclusion.ts";

const SHOWN_NAMES = 2;
const SAMPLE_NAMES = 3;

export interface DigestFiles {
  count: number;
  added: number;
  removed: number;
  /** Names of the first few. */
  sample: readonly string[];
}

export type DigestIssue = Pick<WorkLink, "ref" | "title" | "entityId" | "url">;

interface DigestPull {
  number: number;
  url: string;
  citation: string;
}

export type MemoryRow = SessionDetail["decisions"][number];

/** What a session produced; each claim with the messages that state it. */
export interface SessionDigest {
  /** The session's own conclusion, and no view so far. */
  final: boolean;
  outcome?: DistilledClaim;
  decisions: readonly DistilledClaim[];
  memories: readonly (DistilledClaim & { kind: string })[];
  insights: readonly DistilledClaim[];
  followUps: readonly DistilledClaim[];
  issues: readonly DigestIssue[];
  prs: readonly DigestPull[];
  files?: DigestFiles;
}

export interface DigestInput {
  distillate?: Conclusion;
  memories?: readonly MemoryRow[];
  status?: SessionDetail["status"];
  prs?: readonly { number: number; url: string; citation?: string | null }[];
  work?: SessionDetail["session"]["work"] | null;
  files?: DigestFiles;
}

export function digestFromDetail(
  detail: SessionDetail | undefined,
  changes: SessionChangesAnswer | undefined,
): SessionDigest {
  return sessionDigest({
    distillate: okDistillate(detail?.distillate),
    memories: detail?.decisions,
    status: detail?.status,
    prs: detail?.prs?.map(({ number, url, eventId }) => ({ number, url, citation: eventId })),
    work: detail?.session.work,
    files: filesFromChanges(changes),
  });
}

export function sessionDigest(input: DigestInput): SessionDigest {
  const { distillate, status, files } = input;
  const [concluded] = cleaned(distillate ? [distillate.outcome] : []);
  const update = status?.update;
  const soFar = update?.eventId ? { text: update.text, citations: [update.eventId] } : undefined;
  const decisions = cleaned(distillate?.decisions);
  const insights = cleaned(distillate?.deadEnds);
  const said = new Set([...decisions, ...insights].flatMap(({ text }) => keyOf(text) || []));
  return {
    final: concluded !== undefined,
    outcome: concluded ?? soFar,
    decisions,
    memories: digestMemories(input.memories ?? []).filter(({ text }) => !said.has(keyOf(text))),
    insights,
    followUps: cleaned(distillate?.openQuestions),
    issues: digestIssues(input.work),
    prs: digestPulls(input),
    files: files && files.count > 0 ? files : undefined,
  };
}

export function digestIsEmpty(digest: SessionDigest): boolean {
  const { outcome, files, decisions, memories, insights, followUps, issues, prs } = digest;
  const lists = [decisions, memories, insights, followUps, issues, prs];
  return !outcome && !files && lists.every(({ length }) => length === 0);
}

/** Claims that say something and can be traced. */
function cleaned(claims: readonly DistilledClaim[] = []): DistilledClaim[] {
  return claims.flatMap(({ text, citations }) => {
    const words = text.trim();
    const cited = citations.filter((id) => id !== "");
    return words && cited.length > 0 ? [{ text: words, citations: cited }] : [];
  });
}

/** Texts that differ only in case and marks say the same. "" says nothing that could be compared. */
function keyOf(text: string): string {
  return text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim();
}

function digestMemories(rows: readonly MemoryRow[]): SessionDigest["memories"] {
  const seen = new Set<string>();
  return rows.flatMap(({ statement, memoryType, citationEventId }) => {
    const text = statement.trim();
    const key = keyOf(text);
    if (!text || !citationEventId || seen.has(key)) return [];
    if (key) seen.add(key);
    return [{ text, citations: [citationEventId], kind: memoryType }];
  });
}

function digestIssues(work: DigestInput["work"]): DigestIssue[] {
  const byRef = new Map<string, DigestIssue>();
  for (const link of [work?.primary, ...(work?.alsoMentioned ?? [])]) {
    if (!link?.ref || byRef.has(link.ref)) continue;
    const { ref, title = null, entityId = null, url = null } = link;
    byRef.set(ref, { ref, title, entityId, url });
  }
  return [...byRef.values()];
}

function digestPulls({ prs = [], status }: DigestInput): DigestPull[] {
  const byNumber = new Map<number, DigestPull>();
  for (const { number, url, citation } of prs) {
    if (citation) byNumber.set(number, { number, url, citation });
  }
  const newest = status?.pr;
  if (newest?.eventId && !byNumber.has(newest.number)) {
    const { number, url, eventId: citation } = newest;
    byNumber.set(number, { number, url, citation });
  }
  return [...byNumber.values()].sort((one, other) => one.number - other.number);
}

export function filesFromChanges(
  changes: SessionChangesAnswer | undefined,
): DigestFiles | undefined {
  if (!changes) return undefined;
  const { totalFiles, files, added = 0, removed = 0 } = changes;
  const changed = files.filter(hasChanged);
  const count = totalFiles ?? changed.length;
  if (count <= 0) return undefined;
  const sample = changed
    .slice(0, SAMPLE_NAMES)
    .map(({ path }) => path.split(/[\\/]/).at(-1) || path);
  return { count, added, removed, sample };
}

/** "5 files, +120 -8: a.ts, b.ts and 3 more" */
export function filesLine({ count, added, removed, sample }: DigestFiles): string {
  const names = sample.slice(0, SHOWN_NAMES);
  const lines = added || removed ? `, +${added} -${removed}` : "";
  const more = count > names.length ? ` and ${count - names.length} more` : "";
  const named = names.length > 0 ? `: ${names.join(", ")}${more}` : "";
  return `${plural(count, "file")}${lines}${named}`;
}
