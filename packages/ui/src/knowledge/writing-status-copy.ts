import { type KnowledgeStatusView, roughlyIn } from "@quillmere/schema/knowledge-status.ts";

/** Why writing failed, by its category. Whatever else was said about it stays with the service. */
const REASONS = new Map([
  ["model", "the AI model did not answer"],
  ["store", "the docs could not be saved"],
  ["invalid", "a doc could not be recorded"],
  ["unknown", "an unexpected error"],
]);

/** From so many failures in a row on it is no hiccup. */
const MANY = 3;

const AGAIN = "It tries again";
const SOON = `${AGAIN} in a minute or two.`;

export interface StatusCopy {
  title: string;
  detail: string;
  /** "Started", and when. */
  since?: { label: string; iso: string };
  isBusy: boolean;
}

/** When writing is tried next, as far as that is known. */
function nextTryLine({ next }: KnowledgeStatusView, now: number): string {
  if (!next) return `${AGAIN} when new sessions are summarized.`;
  switch (next.kind) {
    case "now":
      return SOON;
    case "summarizing":
      return `${AGAIN} once the new sessions are summarized.`;
    case "at": {
      if (!(Date.parse(next.at) > now)) return SOON;
      const time = roughlyIn(next.at, now);
      return next.why === "quiet"
        ? `${AGAIN} once no new sessions arrive for a while, in ${time} if none do.`
        : `${AGAIN} in ${time}.`;
    }
    case "later": {
      const isKnown = next.at && Date.parse(next.at) > now;
      const time = isKnown && next.at ? `in ${roughlyIn(next.at, now)}` : "within a day";
      return `It has used today's updates, so it tries again ${time}.`;
    }
  }
}

/** What the banner says; nothing while there is no news. */
export function statusCopy(
  view: KnowledgeStatusView | null | undefined,
  hasDocs: boolean,
  now: number,
): StatusCopy | undefined {
  if (!view) return undefined;
  const since = (label: string, iso: string | null) => (iso ? { label, iso } : undefined);
  const kept = hasDocs ? "The docs written so far are kept. " : "";
  switch (view.state) {
    case "writing":
      return {
        title: `${hasDocs ? "Updating" : "Writing"} Knowledge from your sessions`,
        detail: hasDocs
          ? "Docs change here as each one is rewritten. You can keep reading and editing."
          : "Each doc appears here as soon as it is written. This usually takes a few minutes.",
        since: since("Started", view.startedAt),
        isBusy: true,
      };
    case "queued":
      return {
        title: "Knowledge will be written from your new sessions",
        detail:
          "The sessions are being summarized first. Docs are written once the summaries finish.",
        since: since("Asked", view.requestedAt),
        isBusy: true,
      };
    case "failed": {
      const isMany = (view.failures?.count ?? 0) >= MANY;
      const next = nextTryLine(view, now);
      return {
        title: isMany ? "Knowledge keeps failing" : "Knowledge stopped before it finished",
        detail: isMany
          ? `${triesLine(view)} ${kept}${next.replace(AGAIN, "One more try is due")}`
          : kept + next,
        since: since(isMany ? "Last tried" : "Started", view.startedAt),
        isBusy: false,
      };
    }
    default:
      return undefined;
  }
}

function triesLine({ failures }: KnowledgeStatusView): string {
  const { count = 0, reason, sameReason = 0 } = failures ?? {};
  const words = REASONS.get(reason ?? "");
  if (words && sameReason >= MANY) return `The last ${count} tries stopped the same way: ${words}.`;
  const stopped = `The last ${count} tries stopped before they finished.`;
  return words ? `${stopped} The most recent: ${words}.` : stopped;
}
