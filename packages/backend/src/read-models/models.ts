import type { StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { asks } from "./asks.ts";
import { commits } from "./commits.ts";
import { devices } from "./devices.ts";
import { edits } from "./edits.ts";
import { items } from "./items.ts";
import { machineMail } from "./machine-mail.ts";
import { memories } from "./memories.ts";
import { messagesToAgents } from "./messages-to-agents.ts";
import { participants } from "./participants.ts";
import type { ReadModel } from "./read-model.ts";
import { restoredInputs } from "./restored-inputs.ts";
import { searchIndex } from "./search-index.ts";
import { sessionDocs } from "./session-docs.ts";
import { sessionReaders } from "./session-readers.ts";
import { sessionRows } from "./session-rows.ts";
import { settings } from "./settings.ts";
import { treeRecords } from "./tree-records.ts";

/**
 * In the order of folding: a model may read the tables of those before it, and is folded again after
 * a change of any of them.
 */
export const READ_MODELS: Record<string, ReadModel> = {
  asks,
  commits,
  devices,
  items,
  machineMail,
  memories,
  messagesToAgents,
  participants,
  restoredInputs,
  edits,
  sessionDocs,
  sessionReaders,
  sessionRows,
  settings,
  treeRecords,
  searchIndex,
};

/** Brings the read models up to date, or only those that are named. */
export function foldEvents(
  sql: Sql,
  events: readonly StoredEvent[],
  names: readonly string[] = Object.keys(READ_MODELS),
): void {
  for (const name of names) READ_MODELS[name]?.fold(sql, events);
}
