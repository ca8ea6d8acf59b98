import { type MemoryChoice, memoryChoices } from "../read-models/memory-setup.ts";
import type { Sql } from "../store/sql.ts";
import { isVersion, SUMMARY, type VersionKey } from "./versions.ts";

/** Memory begins with the sessions of the last days. */
const FIRST_DAYS_MS = 7 * 24 * 60 * 60_000;

export interface MemoryInUse {
  active: VersionKey | null;
  shadow: VersionKey | null;
  /** Sessions that did something after this time are read without being asked for. */
  since: string;
  /** When the store took its first event. */
  beganAt: string;
  /** Nothing while nobody has chosen. */
  lastChoice?: MemoryChoice;
}

/** Which versions read sessions now, and from when on. Until somebody chooses there are summaries. */
export function memoryInUse(sql: Sql, now: number): MemoryInUse {
  const oldest = sql.get<{ at: string }>`
    SELECT ingested_at AS at FROM events ORDER BY arrival LIMIT 1`;
  const beganAt = oldest?.at ?? new Date(now).toISOString();
  const choices = memoryChoices(sql);
  const slots: Pick<MemoryInUse, "active" | "shadow"> = { active: SUMMARY, shadow: null };
  let since = new Date((firstRead(sql) ?? now) - FIRST_DAYS_MS).toISOString();
  // Summaries are on from the start, so a first choice of summaries means that there was no model
  // before, and thus no memory.
  const [first] = choices;
  let isOn = first?.slot !== "active" || (first.version !== null && first.version !== SUMMARY);
  for (const [place, { slot, version, at }] of choices.entries()) {
    slots[slot] = isVersion(version) ? version : null;
    // Both slots may change at one moment: only the last of these choices tells how it stands then.
    if (choices[place + 1]?.at === at) continue;
    const isOnNow = slots.active !== null || slots.shadow !== null;
    if (isOnNow && !isOn) since = at;
    isOn = isOnNow;
  }
  return { ...slots, since, beganAt, lastChoice: choices.at(-1) };
}

/** When something read a session here for the first time: there may long have been no model. */
function firstRead(sql: Sql): number | undefined {
  const paid = sql.get<{ at: number | null }>`
    SELECT min(used_at) AS at FROM model_uses WHERE purpose = 'notes'`;
  const written = sql.get<{ at: string | null }>`
    SELECT min(written_at) AS at FROM memory_notes WHERE version = ${SUMMARY} AND written_at > ''`;
  const times = [paid?.at ?? [], written?.at ? Date.parse(written.at) : []].flat();
  return times.length > 0 ? Math.min(...times) : undefined;
}
