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
