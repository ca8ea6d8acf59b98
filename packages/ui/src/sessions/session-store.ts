import { fieldsOf } from "../live/fields.ts";
import { type KeyStore, readStoredRecord, writeStoredJson } from "../live/stored-json.ts";
import { newestMarks, type SeenMarks } from "./seen-marks.ts";
import { normalizeFilters, type SessionFilters } from "./session-filters.ts";

const PREFIX = "quillmere.sessions-sidebar.v1";
const MAX_COLLAPSED = 200;

export interface SessionPrefs {
  filters: SessionFilters;
  /** Groups that are folded away. */
  collapsed: readonly string[];
}

export function loadPrefs(storage: KeyStore, workspace: string): SessionPrefs {
  const stored = readStoredRecord(storage, keyOf("prefs", workspace));
  const { filters, collapsed } = stored;
  const groups = Array.isArray(collapsed) ? collapsed.filter(isText) : [];
  return {
    filters: normalizeFilters(filters),
    collapsed: [...new Set(groups)].slice(0, MAX_COLLAPSED),
  };
}

export function savePrefs(storage: KeyStore, workspace: string, prefs: SessionPrefs): void {
  const { filters, collapsed } = prefs;
  const kept = { filters, collapsed: collapsed.slice(0, MAX_COLLAPSED) };
  writeStoredJson(storage, keyOf("prefs", workspace), kept);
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

const isText = (value: unknown): value is string => typeof value === "string";
const isTime = (value: unknown): value is string =>
  isText(value) && !Number.isNaN(Date.parse(value));
const isMark = (entry: [string, unknown]): entry is [string, string] => isTime(entry[1]);
