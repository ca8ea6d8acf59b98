import type { MemoryModel } from "@quillmere/schema/procedures/machine/notes.ts";
import type { MemoryProgress, MemorySettingsView } from "@quillmere/schema/procedures/memory.ts";
import { dailyLimitUsd } from "../model/spend.ts";
import type { ReadContext } from "../read-context.ts";
import { lastHistoryRequest } from "../read-models/memory-setup.ts";
import { namesIn } from "../read-models/names.ts";
import type { MemoryInUse } from "./memory-in-use.ts";
import { storedNotes } from "./notes.ts";
import { priceOf } from "./price.ts";
import { countToRead, earlierSessions, readCounts } from "./sessions-to-read.ts";
import { memoryFor } from "./set-up.ts";
import { MEMORY_SETUPS, MEMORY_VERSIONS, VERSION_KEYS } from "./versions.ts";

/** Counting further would only hold up the other answers. */
const MOST_COUNTED = 5000;

const AUTHORITY_NOTE =
  "Notes are written by a model and can be wrong. What a session said stays in its log.";
const SWITCH_NOTE =
  "Notes of a setup that is no longer used are kept, and shown again when it is switched back on.";

/** How memory is set up, how far it has come, and what a change would cost. */
export function memorySettings(context: ReadContext, model: MemoryModel): MemorySettingsView {
  const used = memoryFor(context, model);
  const { active, shadow, lastChoice, beganAt } = used;
  const names = namesIn(context);
  const changedBy = names.get(lastChoice?.actorId ?? "");
  const slots = [active, shadow].filter((key) => key !== null);
  const stored = storedNotes(context);
  const waiting = new Map(
    VERSION_KEYS.map((key) => [key, countToRead(context, key, used, MOST_COUNTED)]),
  );
  return {
    active,
    shadow,
    versions: VERSION_KEYS.map((key) => {
      const usdPerHundredSessions = priceOf(model, key) * 100;
      return { key, label: MEMORY_VERSIONS[key].label, usdPerHundredSessions };
    }),
    setups: MEMORY_SETUPS,
    waitingByVersion: Object.fromEntries(waiting),
    history: historyOf(context, used, model),
    progress: slots.map((key): MemoryProgress => {
      const { sessions = 0, capped = false } = waiting.get(key) ?? {};
      return {
        key,
        ...readCounts(context, key),
        waitingSessions: sessions,
        waitingCapped: capped,
        stored: stored.get(key) ?? 0,
        notSearchable: 0,
      };
    }),
    kept: VERSION_KEYS.filter((key) => !slots.includes(key) && stored.has(key)).map((key) => {
      return { key, stored: stored.get(key) ?? 0 };
    }),
    // Notes can be found from the moment they are written.
    search: { pending: 0, pendingCapped: false, lagMs: null },
    isDefault: !lastChoice,
    changedAt: lastChoice?.at ?? beganAt,
    changedBy: changedBy ? { name: changedBy } : null,
    servedToYou: (active && stored.get(active)) || 0,
    authorityNote: AUTHORITY_NOTE,
    switchNote: SWITCH_NOTE,
    costBasis: costBasis(context, model),
  };
}

function historyOf(
  context: ReadContext,
  { active, shadow, since }: MemoryInUse,
  model: MemoryModel,
): MemorySettingsView["history"] {
  const version = active ?? shadow ?? VERSION_KEYS[0];
  const earlier = earlierSessions(context, version, since, MOST_COUNTED + 1);
  const unread = earlier.slice(0, MOST_COUNTED);
  const request = lastHistoryRequest(context.sql);
  if (unread.length === 0 && !request) return null;
  const name = namesIn(context).get(request?.actorId ?? "");
  return {
    sessions: unread.length,
    capped: earlier.length > MOST_COUNTED,
    usd: unread.length * priceOf(model, active, shadow),
    unread,
    requested: request ? { at: request.at, by: name ? { name } : null } : null,
  };
}

function costBasis(context: ReadContext, { isMeasured }: MemoryModel): string {
  const basis = isMeasured
    ? "Measured on the sessions that were read here last."
    : "An estimate from the model's listed price. It is measured once sessions are read.";
  if (context.workspace.side === "hosted") return basis;
  return `${basis} Reading pauses for the day at your limit of $${dailyLimitUsd(context).toFixed(2)}.`;
}
