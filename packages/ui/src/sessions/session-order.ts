import { movedAt, type SidebarSession } from "./sidebar-session.ts";

/** 0: waits for its person. 1: runs. 2: everything else. */
export function urgency({ needsInput, state }: Pick<SidebarSession, "needsInput" | "state">) {
  if (needsInput) return 0;
  return state === "running" ? 1 : 2;
}

/** The order of every whole list: by urgency, then the newest first. */
export function inListOrder(sessions: readonly SidebarSession[]): SidebarSession[] {
  // Each time is read once: reading it for each comparison takes longer than the sorting.
  const places = sessions.map((session) => {
    const at = Date.parse(movedAt(session));
    return { session, urgency: urgency(session), at: Number.isNaN(at) ? -Infinity : at };
  });
  places.sort(
    (one, other) =>
      one.urgency - other.urgency ||
      (one.at === other.at ? 0 : other.at - one.at) ||
      (one.session.id < other.session.id ? -1 : 1),
  );
  return places.map(({ session }) => session);
}

/** The newest first, as the times are written. */
export function newestFirst<Row>(rows: readonly Row[], timeOf: (row: Row) => string): Row[] {
  return rows.toSorted((one, other) => {
    const [at, otherAt] = [timeOf(one), timeOf(other)];
    return at < otherAt ? 1 : -Number(at > otherAt);
  });
}
