import { movedAt, type SidebarSession } from "./sidebar-session.ts";

/** 0: waits for its person. 1: runs. 2: everything else. */
export function urgency({ needsInput, state }: Pick<SidebarSession, "needsInput" | "state">) {
  if (needsInput) return 0;
  return state === "running" ? 1 : 2;
}

/** The order of every whole list: by urgency, then the newest first. */
export function compareSessions(one: SidebarSession, other: SidebarSession): number {
  return (
    urgency(one) - urgency(other) ||
    instantOf(other) - instantOf(one) ||
    (one.id < other.id ? -1 : Number(one.id > other.id))
  );
}

/** The earliest possible time for one that cannot be read. */
const instantOf = (session: SidebarSession) => Date.parse(movedAt(session)) || -8.64e15;

/** The newest first, as the times are written. */
export function newestFirst<Row>(rows: readonly Row[], timeOf: (row: Row) => string): Row[] {
  return rows.toSorted((one, other) => {
    const [at, otherAt] = [timeOf(one), timeOf(other)];
    return at < otherAt ? 1 : -Number(at > otherAt);
  });
}
