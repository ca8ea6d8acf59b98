import type { RuntimeRecord } from "@quillmere/schema/events/runtimes.ts";
import type { RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";
import type { Sql } from "../store/sql.ts";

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

/** A person's machines, the one heard from last first. */
export function machinesOf(sql: Sql, principalId: string): RuntimeRow[] {
  const rows = sql.all<MachineRow>`
    SELECT * FROM machines WHERE principal_id = ${principalId} ORDER BY last_seen_at DESC`;
  return rows.map(({ record, last_seen_at: lastSeenAt }) => {
    const { runtimeId, name, accepting, repositories, harnesses }: RuntimeRecord =
      JSON.parse(record);
    return { runtimeId, name, accepting, lastSeenAt, repositories, harnesses };
  });
}

export function saveMachine(sql: Sql, record: RuntimeRecord, now: number): void {
  sql.run`
    INSERT OR REPLACE INTO machines (runtime_id, principal_id, record, last_seen_at)
    VALUES (${record.runtimeId}, ${record.principalId}, ${JSON.stringify(record)},
      ${new Date(now).toISOString()})`;
}

/** Every poll of a machine says that it is online, and whether it takes runs. */
export function noteSeen(sql: Sql, runtimeId: string, accepting: boolean, now: number): void {
  const known = machine(sql, runtimeId);
  if (known) saveMachine(sql, { ...known, accepting }, now);
}
