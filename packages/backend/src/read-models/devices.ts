import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";

/** The computers that take part in a team's relay. One that was revoked stays so. */
export const devices: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE devices (
      device_id TEXT PRIMARY KEY,
      principal_id TEXT,
      public_key TEXT,
      revoked INTEGER NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const { type, payload } of events) {
      if (type === "quillmere.device.registered") {
        const { deviceId, principalId, publicKey } = payload;
        sql.run`
          INSERT INTO devices VALUES (${deviceId}, ${principalId}, ${publicKey}, 0)
          ON CONFLICT DO UPDATE SET principal_id = excluded.principal_id,
            public_key = excluded.public_key`;
      } else if (type === "quillmere.device.revoked") {
        sql.run`
          INSERT INTO devices VALUES (${payload.deviceId}, ${payload.principalId}, NULL, 1)
          ON CONFLICT DO UPDATE SET revoked = 1`;
      }
    }
  },
};

export interface Device {
  principal_id: string;
  public_key: string | null;
  revoked: number;
}

export function deviceOf(sql: Sql, deviceId: string): Device | undefined {
  return sql.get<Device>`SELECT * FROM devices WHERE device_id = ${deviceId}`;
}
