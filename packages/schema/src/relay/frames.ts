import { z } from "zod";
import { IsoDateTime } from "../events/envelope.ts";
import { count, positive } from "../events/fields.ts";
import {
  bytes,
  RelayDeviceId,
  RelayEnvelopeId,
  RelaySessionIndex,
  RelayTeamId,
  X25519PublicKey,
} from "./devices.ts";

/** 192 KiB of bytes. */
export const RELAY_MAX_BODY_CHARS = 262_144;

const NOT_BASE64URL = "must be base64url";

/** Sealed for the receiving device: the relay cannot read it. */
const body = z
  .string()
  .min(1, NOT_BASE64URL)
  .max(RELAY_MAX_BODY_CHARS, NOT_BASE64URL)
  .regex(/^[A-Za-z0-9_-]*$/, NOT_BASE64URL);

const between = {
  v: z.literal(1),
  id: RelayEnvelopeId,
  team: RelayTeamId,
  from: RelayDeviceId,
  to: RelayDeviceId,
};

/** "init" and "resp" open a Noise session between two devices, "data" uses it. */
export const RelayEnvelope = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("init"), ...between, sender: RelaySessionIndex, body }),
  z.object({
    kind: z.literal("resp"),
    ...between,
    sender: RelaySessionIndex,
    receiver: RelaySessionIndex,
    body,
  }),
  z.object({
    kind: z.literal("data"),
    ...between,
    receiver: RelaySessionIndex,
    counter: count,
    body,
  }),
]);
export type RelayEnvelope = z.infer<typeof RelayEnvelope>;

/** What a device says to the relay: "hello", then "auth" as answer to the challenge. */
export const RelayClientFrame = z.discriminatedUnion("t", [
  z.object({
    t: z.literal("hello"),
    v: z.literal(1),
    team: RelayTeamId,
    device: RelayDeviceId,
  }),
  z.object({ t: z.literal("auth"), proof: bytes(32) }),
  z.object({ t: z.literal("send"), envelope: RelayEnvelope }),
  z.object({ t: z.literal("ping") }),
]);
export type RelayClientFrame = z.infer<typeof RelayClientFrame>;

export const RelayUndeliverableReason = z.enum(["offline", "not_in_team", "revoked"]);
export type RelayUndeliverableReason = z.infer<typeof RelayUndeliverableReason>;

export const RelayErrorCode = z.enum([
  "bad_frame",
  "too_large",
  "unknown_device",
  "revoked",
  "auth_failed",
  "not_ready",
  "spoofed",
  "replaced",
  "idle",
  "version",
]);
export type RelayErrorCode = z.infer<typeof RelayErrorCode>;

export const RelayPresenceFrame = z.strictObject({
  t: z.literal("presence"),
  device: RelayDeviceId,
  state: z.enum(["online", "offline"]),
});
export type RelayPresenceFrame = z.infer<typeof RelayPresenceFrame>;

/** What the relay says to a device. */
export const RelayServerFrame = z.discriminatedUnion("t", [
  z.object({ t: z.literal("challenge"), nonce: bytes(32), relayKey: X25519PublicKey }),
  z.object({ t: z.literal("ready"), online: z.array(RelayDeviceId) }),
  z.object({ t: z.literal("deliver"), envelope: RelayEnvelope }),
  z.object({ t: z.literal("accepted"), id: RelayEnvelopeId }),
  z.object({
    t: z.literal("undeliverable"),
    id: RelayEnvelopeId,
    to: RelayDeviceId,
    reason: RelayUndeliverableReason,
  }),
  RelayPresenceFrame,
  /** The team's roster has this version now. */
  z.object({ t: z.literal("roster"), version: count }),
  z.object({ t: z.literal("pong") }),
  z.object({
    t: z.literal("error"),
    code: RelayErrorCode,
    /** The protocol versions that the relay speaks. */
    supported: z.array(positive).optional(),
  }),
]);
export type RelayServerFrame = z.infer<typeof RelayServerFrame>;

export const RelayHandshakeNote = z.object({ type: z.literal("handshake"), sentAt: IsoDateTime });
export type RelayHandshakeNote = z.infer<typeof RelayHandshakeNote>;
