import { z } from "zod";
import { EventId, IsoDateTime } from "./events/envelope.ts";
import { count, filled } from "./events/fields.ts";
import { plural } from "./words.ts";

/** When the docs update next. "later": the day's updates are used up. */
export type NextKnowledgeRun =
  | { kind: "now" }
  /** `pendingCapped`: more sessions wait than `pending` says. */
  | { kind: "summarizing"; pending: number; pendingCapped?: boolean; by: string }
  /** `why` "quiet": it waits for a while without new sessions. */
  | { kind: "at"; at: string; why: string }
  | { kind: "later"; at?: string | null };

/** How the writing of docs from sessions stands, for one reader. */
export interface KnowledgeStatusView {
  state: "writing" | "queued" | "failed" | "idle";
  /** The present run, else the last one tried. */
  startedAt: string | null;
  requestedAt: string | null;
  next: NextKnowledgeRun | null;
  /** Failed tries in a row; `sameReason` counts the latest with the same reason. */
  failures: { count: number; reason: string | null; sameReason: number } | null;
  /** Sessions that the reader can see here. */
  sessions: { visible: number; summarized: number } | null;
  /** The last run that wrote, with its numbers of docs. */
  lastRun: { at: string; startedAt: string; created: number; updated: number } | null;
}

/** How far the search index of memory has caught up. */
export const SearchIndexStatus = z.object({
  model: filled,
  /** The newest event in the index. */
  cursor: EventId.nullable(),
  cursorUpdatedAt: IsoDateTime.nullable(),
  pending: count,
  /** There are more than `pending` says. */
  pendingCapped: z.boolean(),
  oldestPendingAt: IsoDateTime.nullable(),
  lagMs: count.nullable(),
  /** Indexed pieces that another model made. */
  otherModelChunks: count,
});
export type SearchIndexStatus = z.infer<typeof SearchIndexStatus>;

/** How many sessions are summarized, how many wait, and when the docs update next. */
export function knowledgeProgressLine(
  view: KnowledgeStatusView | null | undefined,
  now: number,
): string | undefined {
  if (!view?.sessions || view.sessions.visible === 0) return undefined;
  const summarized = `${plural(view.sessions.summarized, "session")} summarized`;
  const { pending = 0, pendingCapped } = view.next?.kind === "summarizing" ? view.next : {};
  const waiting = `${pendingCapped ? "more than " : ""}${pending} waiting`;
  const counts = pending > 0 ? `${summarized}, ${waiting}.` : `${summarized}.`;
  const outlook = outlookOf(view, now);
  return outlook ? `${counts} ${outlook}` : counts;
}

function outlookOf({ state, next, lastRun }: KnowledgeStatusView, now: number): string | undefined {
  if (state === "writing") return "Writing docs from them now.";
  if (!next) return lastRun ? "Docs are up to date with them." : undefined;
  switch (next.kind) {
    case "now":
      return "Docs update in a minute or two.";
    case "summarizing": {
      const soon = "Docs update as soon as they are summarized";
      return isAhead(next.by, now)
        ? `${soon}, in ${roughlyIn(next.by, now)} at the latest.`
        : `${soon}.`;
    }
    case "at":
      return `Docs update in ${roughlyIn(next.at, now)}.`;
    case "later":
      return next.at && isAhead(next.at, now)
        ? `Docs update in ${roughlyIn(next.at, now)}.`
        : "Docs update within a day.";
  }
}

/** What the last run wrote: "4 new docs, 1 updated". */
export function lastRunLine({ lastRun }: KnowledgeStatusView): string | undefined {
  const { created = 0, updated = 0 } = lastRun ?? {};
  const parts = [
    ...(created > 0 ? [plural(created, "new doc")] : []),
    ...(updated > 0 ? [`${updated} updated`] : []),
  ];
  return parts.join(", ") || undefined;
}

/** Something is under way or about to be, so the page keeps asking. */
export function knowledgeBusy(view: KnowledgeStatusView | null | undefined): boolean {
  if (!view) return false;
  const { state, next } = view;
  const isNextClose = next?.kind === "now" || next?.kind === "summarizing";
  return state === "writing" || state === "queued" || isNextClose;
}

/** How far off a time is: "about 5 minutes", "about 2 hours". A past one is a minute off. */
export function roughlyIn(time: string, now: number): string {
  const minutes = Math.max(1, Math.round((Date.parse(time) - now) / 60_000) || 1);
  return `about ${minutes < 60 ? plural(minutes, "minute") : plural(Math.round(minutes / 60), "hour")}`;
}

function isAhead(time: string, now: number): boolean {
  return Date.parse(time) > now;
}
