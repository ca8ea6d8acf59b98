import { fieldsOf } from "../live/fields.ts";
import { type KeyStore, readStoredRecord, writeStoredJson } from "../live/stored-json.ts";
import { newestMarks, type SeenMarks } from "./seen-marks.ts";
import { normalizeFilters, type SessionFilters } from "./session-filters.ts";

const PREFIX = "quillmere.sessions-sidebar.v1";

export function loadFilters(storage: KeyStore, workspace: string): SessionFilters {
  return normalizeFilters(readStoredRecord(storage, keyOf("prefs", workspace)).filters);
}

export function saveFilters(storage: KeyStore, workspace: string, filters: SessionFilters): void {
  // No list folds its groups now; the record has a place for them.
  writeStoredJson(storage, keyOf("prefs", workspace), { filters, collapsed: [] });
}

export function loadSeen(storage: KeyStore, workspace: string): SeenMarks {
  const { baselineAt, seen } = readStoredRecord(storage, keyOf("seen", workspace));
  const marks = Object.entries(fieldsOf(seen)).filter(isMark);
  return {
    baselineAt: isTime(baselineAt) ? baselineAt : null,
    seen: Object.fromEntries(marks),
  };
}

export function saveSeen(storage: KeyStore, workspace: string, marks: SeenMarks): void {
  writeStoredJson(storage, keyOf("seen", workspace), newestMarks(marks));
}

const keyOf = (kind: "prefs" | "seen", workspace: string) =>
  `${PREFIX}.${kind}.${workspace || "default"}`;

const isTime = (value: unknown): value is string =>
  typeof value === "string" && !Number.isNaN(Date.parse(value));
const isMark = (entry: [string, unknown]): entry is [string, string] => isTime(entry[1]);
