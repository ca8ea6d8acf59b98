import { eventsOutsideSessions } from "@quillmere/backend/store/event-log.ts";
import type { Sql } from "@quillmere/backend/store/sql.ts";
import type { RelayDeviceRecord } from "@quillmere/schema/relay/devices.ts";

const PAGE = 500;

/** Which keys were registered in a workspace, and which of them are revoked, from its log. */
export class RelayDevices {
  readonly #devices = new Map<string, RelayDeviceRecord>();
  #after = 0;

  /** Takes in what was written since the last look. */
  read(sql: Sql): RelayDeviceRecord[] {
    for (;;) {
      const events = eventsOutsideSessions(sql, { after: this.#after, limit: PAGE });
      for (const { type, payload, occurredAt } of events) {
        if (type === "quillmere.device.registered") {
          const { deviceId, principalId, publicKey } = payload;
          const device = { deviceId, principalId, publicKey, registeredAt: occurredAt };
          this.#devices.set(deviceId, { ...device, revokedAt: null });
        } else if (type === "quillmere.device.revoked") {
          const known = this.#devices.get(payload.deviceId);
          if (known) known.revokedAt = occurredAt;
        }
      }
      this.#after = events.at(-1)?.arrival ?? this.#after;
      if (events.length < PAGE) return [...this.#devices.values()];
    }
  }
}
