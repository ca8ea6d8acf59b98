import { createHmac } from "node:crypto";
import { type DeviceKey, sharedSecret } from "./device-key.ts";

const PURPOSE = "quillmere relay auth 1";

export interface Challenge {
  team: string;
  device: string;
  /** Made by the relay for this one connection. */
  nonce: string;
}

/**
 * Shows the relay that a device holds the key that is registered for it. Both sides compute it from
 * their own private key and the other's public one.
 */
export function relayProof(own: DeviceKey, peer: string, { team, device, nonce }: Challenge) {
  return createHmac("sha256", sharedSecret(own, peer))
    .update([PURPOSE, team, device, nonce].join("\n"))
    .digest("base64url");
}
