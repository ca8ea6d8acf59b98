import type { MemoryModel } from "@quillmere/schema/procedures/machine/notes.ts";
import type { MemorySlots } from "@quillmere/schema/procedures/memory.ts";
import type { MainContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { Refusal } from "../refusal.ts";
import { type MemoryInUse, memoryInUse } from "./memory-in-use.ts";
import { storedNotes } from "./notes.ts";
import { memoryModel, priceOf } from "./price.ts";
import { earlierSessions } from "./sessions-to-read.ts";
import { isVersion, MEMORY_VERSIONS } from "./versions.ts";

/** The most sessions that one event names. */
const MOST_SESSIONS = 5000;

/** Without a model memory is off until somebody turns it on, or something was read already. */
export function memoryFor(context: ReadContext, { isThere, isMeasured }: MemoryModel): MemoryInUse {
  const used = memoryInUse(context.sql, context.now);
  const isOn = used.lastChoice || isThere || isMeasured || storedNotes(context).size > 0;
  return isOn ? used : { ...used, active: null };
}

/** Chooses the versions that read sessions from now on. */
export async function setUpMemory(context: MainContext, wanted: MemorySlots): Promise<null> {
  const { active, shadow } = wanted;
  if ([active, shadow].some((key) => key !== null && !isVersion(key))) {
    throw new Refusal("BAD_REQUEST", "There is no such version of memory.");
  }
  if (active !== null && active === shadow) {
    throw new Refusal("BAD_REQUEST", "A version of memory cannot be on trial beside itself.");
  }
  const known = memoryFor(context, await memoryModel(context));
  const choose = (slot: "active" | "shadow", key: string | null) => {
    const strategy = isVersion(key) ? MEMORY_VERSIONS[key].strategy : null;
    return context.append("quillmere.memory.strategy_set", { slot, strategy });
  };
  const wasOff = !known.active && !known.shadow && !known.lastChoice;
  // The log does not know that there was no model: else it would read as if memory had been on.
  if (wasOff && (active ?? shadow)) await choose("active", null);
  for (const slot of ["active", "shadow"] as const) {
    if (wanted[slot] !== known[slot]) await choose(slot, wanted[slot]);
  }
  return null;
}

/** Asks for the sessions from before memory was on. */
export async function readHistory(context: MainContext): Promise<null> {
  const model = await memoryModel(context);
  const used = memoryFor(context, model);
  const version = used.active ?? used.shadow;
  if (!version) {
    throw new Refusal("PRECONDITION_FAILED", "Memory is off. Turn it on to read earlier sessions.");
  }
  const earlier = earlierSessions(context, version, used.since, Number.MAX_SAFE_INTEGER);
  for (let from = 0; from < earlier.length; from += MOST_SESSIONS) {
    const sessionIds = earlier.slice(from, from + MOST_SESSIONS);
    const estimate = {
      sessions: sessionIds.length,
      usd: sessionIds.length * priceOf(model, used.active, used.shadow),
    };
    await context.append("quillmere.memory.backfill_requested", { sessionIds, estimate });
  }
  return null;
}
