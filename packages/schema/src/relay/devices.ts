import { z } from "zod";
import { IsoDateTime } from "../events/envelope.ts";
import { count } from "../events/fields.ts";

/** Exactly `size` bytes as base64url without padding. */
export const bytes = (size: number) =>
  z
    .string()
    .regex(
      new RegExp(`^[A-Za-z0-9_-]{${Math.ceil((size * 4) / 3)}}$`),
      `must be ${size} bytes as base64url`,
    );

/** The tenant id of every member's events. */
export const RelayTeamId = z.guid();
export type RelayTeamId = z.infer<typeof RelayTeamId>;

/** Made on the device at sign-in; a person has one for each computer. */
export const RelayDeviceId = z.guid();
export type RelayDeviceId = z.infer<typeof RelayDeviceId>;

/** The private half never leaves its device. */
export const X25519PublicKey = bytes(32);
export type X25519PublicKey = z.infer<typeof X25519PublicKey>;

/** A device's handle for one Noise session. */
export const RelaySessionIndex = bytes(8);
export type RelaySessionIndex = z.infer<typeof RelaySessionIndex>;

export const RelayEnvelopeId = bytes(16);
export type RelayEnvelopeId = z.infer<typeof RelayEnvelopeId>;

export const RelayDeviceRecord = z.object({
  deviceId: RelayDeviceId,
  principalId: z.guid(),
  publicKey: X25519PublicKey,
  registeredAt: IsoDateTime,
  /** A revoked key never comes back. */
  revokedAt: IsoDateTime.nullable(),
});
export type RelayDeviceRecord = z.infer<typeof RelayDeviceRecord>;

/** A device ignores a roster that is older than the one it holds. */
export const RelayRoster = z.object({
  v: z.literal(1),
  team: RelayTeamId,
  version: count,
  devices: z.array(RelayDeviceRecord),
});
export type RelayRoster = z.infer<typeof RelayRoster>;

export const RelayTeamPeople = z.object({
  team: RelayTeamId,
  people: z.array(z.object({ principalId: z.guid(), name: z.string().nullable() })),
});
export type RelayTeamPeople = z.infer<typeof RelayTeamPeople>;
