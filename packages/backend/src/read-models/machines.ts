import type { RuntimeRecord } from "@quillmere/schema/events/runtimes.ts";
import type { RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";
import type { Sql } from "../store/sql.ts";
import { laterTime } from "./latest.ts";

/** Saved this seldom: each write waits for the disk and makes the open windows read anew. */
const SEEN_SAVED_EVERY_MS = 10 * 60_000;
/** Whoever has several machines is shown which of them are online, also after a restart. */
const ONE_OF_MANY_SAVED_EVERY_MS = 60_000;

interface MachineRow {
  record: string;
  last_seen_at: string;
}

export function machineName(sql: Sql, runtimeId: string): string | undefined {
  return machine(sql, runtimeId)?.name;
}

export function machine(sql: Sql, runtimeId: string): RuntimeRecord | undefined {
  const row = sql.get<MachineRow>`SELECT * FROM machines WHERE runtime_id = ${runtimeId}`;
  return row && JSON.parse(row.record);
}

/** A machine, when it is this person's. */
export function machineOf(
  sql: Sql,
  principalId: string,
  runtimeId: string,
): RuntimeRecord | undefined {
  const known = machine(sql, runtimeId);
  return known?.principalId === principalId ? known : undefined;
}

/**
 * A person's machines, the one heard from last first. `seen` has when each polled since the program
 * began: that is newer than what is saved.
 */
export function machinesOf(
  sql: Sql,
  principalId: string,
  seen: ReadonlyMap<string, string> = new Map(),
): RuntimeRow[] {
  const rows = sql.all<MachineRow>`SELECT * FROM machines WHERE principal_id = ${principalId}`;
  return rows
    .map(({ record, last_seen_at }) => {
      const { runtimeId, name, accepting, repositories, harnesses }: RuntimeRecord =
        JSON.parse(record);
      const lastSeenAt = laterTime(seen.get(runtimeId), last_seen_at);
      return { runtimeId, name, accepting, lastSeenAt, repositories, harnesses };
    })
    .sort((a, b) => (a.lastSeenAt < b.lastSeenAt ? 1 : -1));
}

export function saveMachine(sql: Sql, record: RuntimeRecord, now: number): void {
  sql.run`
    INSERT OR REPLACE INTO machines (runtime_id, principal_id, record, last_seen_at)
    VALUES (${record.runtimeId}, ${record.principalId}, ${JSON.stringify(record)},
      ${new Date(now).toISOString()})`;
}

/** Every poll of a machine says that it is online, and whether it takes runs. */
export function noteSeen(sql: Sql, runtimeId: string, accepting: boolean, now: number): void {
  const row = sql.get<MachineRow>`SELECT * FROM machines WHERE runtime_id = ${runtimeId}`;
  if (!row) return;
  const record: RuntimeRecord = JSON.parse(row.record);
  const other = sql.get`
    SELECT 1 FROM machines
    WHERE principal_id = ${record.principalId} AND runtime_id <> ${runtimeId}`;
  const everyMs = other ? ONE_OF_MANY_SAVED_EVERY_MS : SEEN_SAVED_EVERY_MS;
  const isSaved = now - Date.parse(row.last_seen_at) < everyMs;
  if (!isSaved || record.accepting !== accepting) saveMachine(sql, { ...record, accepting }, now);
}
