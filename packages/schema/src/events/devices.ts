import { z } from "zod";
import { SHA256 } from "../ids.ts";
import { RelayDeviceId, X25519PublicKey } from "../relay/devices.ts";
import { inWorkspace } from "./fields.ts";

/** The principal comes from the sign-in, never from the request. */
const ofDevice = { ...inWorkspace, deviceId: RelayDeviceId, principalId: z.guid() };

export const DeviceRegisteredPayload = z.object({ ...ofDevice, publicKey: X25519PublicKey });
export type DeviceRegisteredPayload = z.infer<typeof DeviceRegisteredPayload>;

/** "owner": they signed out on it, or revoked a lost computer. */
export const DeviceRevokeReason = z.enum(["owner", "member_removed"]);
export type DeviceRevokeReason = z.infer<typeof DeviceRevokeReason>;

export const DeviceRevokedPayload = z.object({ ...ofDevice, reason: DeviceRevokeReason });
export type DeviceRevokedPayload = z.infer<typeof DeviceRevokedPayload>;

/** What an identity provider reported about a principal's membership. */
export const IdentityProviderNotice = z.object({
  ...inWorkspace,
  principalId: z.guid(),
  source: z.string().min(1).max(64),
});
export type IdentityProviderNotice = z.infer<typeof IdentityProviderNotice>;

/** The secret itself is never recorded. */
export const RelayCredentialHash = z.string().regex(SHA256, "must be a SHA-256 hex digest");
export type RelayCredentialHash = z.infer<typeof RelayCredentialHash>;

const ofCredential = { ...inWorkspace, credentialId: z.guid() };

export const RelayCredentialCreatedPayload = z.object({
  ...ofCredential,
  label: z.string().min(1).max(100),
  tokenHash: RelayCredentialHash,
});
export type RelayCredentialCreatedPayload = z.infer<typeof RelayCredentialCreatedPayload>;

export const RelayCredentialRevokedPayload = z.object(ofCredential);
export type RelayCredentialRevokedPayload = z.infer<typeof RelayCredentialRevokedPayload>;

const LOOPBACK = new Set(["localhost", "127.0.0.1", "[::1]"]);

/** Where a team's relay is. */
export const RelayEndpointUrl = z.string().max(2000).refine(isRelayEndpoint, {
  error: "must be a wss:// URL with no credentials, query or fragment (ws:// only on loopback)",
});
export type RelayEndpointUrl = z.infer<typeof RelayEndpointUrl>;

function isRelayEndpoint(text: string): boolean {
  // A bare "?" or "#" at the end leaves no trace in the parsed parts.
  const url = /[?#]/.test(text) ? null : URL.parse(text);
  if (!url || url.username || url.password) return false;
  return url.protocol === "wss:" || (url.protocol === "ws:" && LOOPBACK.has(url.hostname));
}

export const RelayEndpoint = z.object({ url: RelayEndpointUrl, relayKey: X25519PublicKey });
export type RelayEndpoint = z.infer<typeof RelayEndpoint>;

export const RelayEndpointSetPayload = z
  .object({
    ...inWorkspace,
    url: RelayEndpointUrl.nullable(),
    relayKey: X25519PublicKey.nullable(),
  })
  .refine((endpoint) => (endpoint.url === null) === (endpoint.relayKey === null), {
    error: "url and relayKey are set together or cleared together",
  });
export type RelayEndpointSetPayload = z.infer<typeof RelayEndpointSetPayload>;
