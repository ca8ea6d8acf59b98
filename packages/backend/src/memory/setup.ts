import type { MemorySlots } from "@quillmere/schema/procedures/memory.ts";
import type { WriteContext } from "../context.ts";
import { type MemoryChoice, memoryChoices } from "../read-models/memory-setup.ts";
import { Refusal } from "../refusal.ts";
import type { Sql } from "../store/sql.ts";
import { isVersion, MEMORY_VERSIONS, SUMMARY, type VersionKey } from "./versions.ts";

/** A workspace begins with the sessions of its last days. */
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
  const first = sql.get<{ at: string }>`
    SELECT ingested_at AS at FROM events ORDER BY arrival LIMIT 1`;
  const beganAt = first?.at ?? new Date(now).toISOString();
  const choices = memoryChoices(sql);
  const slots: Pick<MemoryInUse, "active" | "shadow"> = { active: SUMMARY, shadow: null };
  let since = new Date(Date.parse(beganAt) - FIRST_DAYS_MS).toISOString();
  // Whoever chooses what everybody starts with had none before, for lack of a model.
  let isOn = choices[0]?.version !== SUMMARY;
  for (const [place, { slot, version, at }] of choices.entries()) {
    slots[slot] = isVersion(version) ? version : null;
    // Both slots may change at one moment.
    if (choices[place + 1]?.at === at) continue;
    const isOnNow = slots.active !== null || slots.shadow !== null;
    if (isOnNow && !isOn) since = at;
    isOn = isOnNow;
  }
  return { ...slots, since, beganAt, lastChoice: choices.at(-1) };
}

export function setUpMemory(context: WriteContext, wanted: MemorySlots): null {
  const known = memoryInUse(context.sql, context.now);
  const { active, shadow } = wanted;
  if ([active, shadow].some((key) => key !== null && !isVersion(key))) {
    throw new Refusal("BAD_REQUEST", "There is no such version of memory.");
  }
  if (active !== null && active === shadow) {
    throw new Refusal("BAD_REQUEST", "A version of memory cannot be on trial beside itself.");
  }
  for (const slot of ["active", "shadow"] as const) {
    const key = wanted[slot];
    const isFirst = slot === "active" && !known.lastChoice;
    if (key === known[slot] && !isFirst) continue;
    const strategy = isVersion(key) ? MEMORY_VERSIONS[key].strategy : null;
    context.append("quillmere.memory.strategy_set", { slot, strategy });
  }
  return null;
}
