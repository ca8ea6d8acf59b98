interface EndingFacts {
  live?: boolean;
  /** The store that the session's capture moved to. */
  movedTo?: string;
  endedAt?: unknown;
  endedReason?: unknown;
}

interface FinishedEnding {
  at: string;
  reason: string | null;
}

/** The ending of a session that has finished, or null while it goes on or was only left open. */
export function finishedEnding(facts: EndingFacts): FinishedEnding | null {
  const { live, movedTo, endedAt, endedReason } = facts;
  if (live || movedTo === "local" || !isTime(endedAt)) return null;
  const reason = isFilled(endedReason) ? endedReason : null;
  return isSilenceEnding(reason) ? null : { at: endedAt, reason };
}

/** Capture stopped hearing from the session, as when a laptop sleeps: it has not finished. */
export function isSilenceEnding(reason: string | null | undefined): boolean {
  return reason === "stopped_reporting";
}

/** Where a session went on after its capture moved to Local, from the attributes of its row. */
export function continuedOnLine(attributes?: Record<string, unknown> | null): string | null {
  if (attributes?.captureMovedTo !== "local") return null;
  const { captureMovedHost: host, captureMovedAt: at } = attributes;
  const where = isFilled(host) ? ` on ${host}` : "";
  const since = isTime(at) ? ` since ${at.slice(0, 16).replace("T", " ")} UTC` : "";
  return `Continued on Local${where}${since}`;
}

function isFilled(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isTime(value: unknown): value is string {
  return typeof value === "string" && !Number.isNaN(Date.parse(value));
}
