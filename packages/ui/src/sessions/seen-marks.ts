import { movedAt, type SidebarSession } from "./sidebar-session.ts";

/** The newest marks are kept, so that what the window stores stays small. */
const MAX_SEEN = 500;

/** Which sessions moved since the reader last had them open. */
export interface SeenMarks {
  /** When this workspace's sessions first loaded: nothing before it is news. */
  baselineAt: string | null;
  /** By session: the newest activity that the reader had on screen. */
  seen: Readonly<Record<string, string>>;
}

type Moving = Pick<SidebarSession, "id" | "activityAt" | "startedAt">;

export function isUnread(session: Moving, { seen, baselineAt }: SeenMarks): boolean {
  const moved = Date.parse(movedAt(session));
  if (Number.isNaN(moved)) return false;
  const last = Date.parse(seen[session.id] ?? baselineAt ?? "");
  return Number.isNaN(last) || moved > last;
}

/** The same marks when they say so already. */
export function markSeen(marks: SeenMarks, session: Moving): SeenMarks {
  const at = movedAt(session);
  const moved = Date.parse(at);
  if (Number.isNaN(moved) || moved <= Date.parse(marks.seen[session.id] ?? "")) return marks;
  return { ...marks, seen: { ...marks.seen, [session.id]: at } };
}

export function withBaseline(marks: SeenMarks, now: number): SeenMarks {
  return marks.baselineAt ? marks : { ...marks, baselineAt: new Date(now).toISOString() };
}

/** What two windows saw of one workspace: the newer marks, and the earlier baseline. */
export function mergedMarks(one: SeenMarks, other: SeenMarks): SeenMarks {
  const seen = { ...one.seen };
  for (const [id, at] of Object.entries(other.seen)) {
    if (!(Date.parse(seen[id] ?? "") >= Date.parse(at))) seen[id] = at;
  }
  const baselines = [one.baselineAt, other.baselineAt].filter((at) => at !== null);
  const [baselineAt = null] = baselines.toSorted((a, b) => Date.parse(a) - Date.parse(b));
  return newestMarks({ baselineAt, seen });
}

export function newestMarks({ baselineAt, seen }: SeenMarks): SeenMarks {
  const marks = Object.entries(seen)
    .filter(([, at]) => !Number.isNaN(Date.parse(at)))
    .toSorted(([, one], [, other]) => Date.parse(other) - Date.parse(one));
  return { baselineAt, seen: Object.fromEntries(marks.slice(0, MAX_SEEN)) };
}
