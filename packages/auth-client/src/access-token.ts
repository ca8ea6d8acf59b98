import { createPublicKey, verify } from "node:crypto";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import { z } from "zod";
import type { Credential } from "./credential.ts";

const TokenHeader = z.object({ alg: z.literal("RS256"), kid: z.string().optional() });
const TokenClaims = z.object({
  iss: z.string(),
  sub: z.string().min(1),
  exp: z.number(),
  iat: z.number().optional(),
});
const SigningKeys = z.object({ keys: z.array(z.unknown()) });
const SigningKey = z.looseObject({
  kty: z.literal("RSA"),
  kid: z.string().optional(),
  n: z.string(),
  e: z.string(),
});

export interface VerifiedToken {
  userId: string;
  /** By this computer's clock. Not checked here: an expired token still says who was signed in. */
  expiresAtMs: number;
}

/** Whether a token has the form of a JSON Web Token, the only kind that can be checked offline. */
export function isJsonWebToken(token: string): boolean {
  const [header, claims, signature] = token.split(".");
  return Boolean(signature) && isRecord(decode(header)) && isRecord(decode(claims));
}

/** A new token takes less than this from the issuer to the file. */
const LONGEST_WAY_MS = 60_000;

/** Checks signature and issuer without the network. */
export function verifyAccessToken(
  token: string,
  { issuer, jwks, lastVerifiedAt }: Pick<Credential, "issuer" | "jwks"> & Partial<Credential>,
): VerifiedToken | undefined {
  const [head = "", body = "", signature = ""] = token.split(".");
  const header = TokenHeader.safeParse(decode(head)).data;
  const claims = TokenClaims.safeParse(decode(body)).data;
  if (!header || !claims || withoutSlash(claims.iss) !== withoutSlash(issuer)) return undefined;
  const signed = Buffer.from(`${head}.${body}`);
  const isSigned = signingKeys(jwks, header.kid).some((key) => {
    try {
      const publicKey = createPublicKey({ key, format: "jwk" });
      return verify("RSA-SHA256", signed, publicKey, Buffer.from(signature, "base64url"));
    } catch {
      return false;
    }
  });
  if (!isSigned) return undefined;
  const aheadMs = clockAheadMs(claims.iat, lastVerifiedAt);
  return { userId: claims.sub, expiresAtMs: claims.exp * 1_000 + aheadMs };
}

/**
 * How far this computer's clock ran ahead when the token came. Without it every new token would pass
 * for expired, and each request would spend a refresh token.
 */
function clockAheadMs(issuedAt: number | undefined, receivedAt: string | undefined): number {
  const aheadMs = Date.parse(receivedAt ?? "") - (issuedAt ?? Number.NaN) * 1_000;
  return aheadMs > LONGEST_WAY_MS ? aheadMs : 0;
}

function signingKeys(jwks: Credential["jwks"], kid: string | undefined) {
  const keys = SigningKeys.safeParse(jwks).data?.keys ?? [];
  return keys.flatMap((candidate) => {
    const key = SigningKey.safeParse(candidate).data;
    return key && (kid === undefined || key.kid === kid) ? [key] : [];
  });
}

function decode(part: string | undefined): unknown {
  return parseJson(Buffer.from(part ?? "", "base64url").toString());
}

function isRecord(value: unknown): boolean {
  return typeof value === "object" && value !== null;
}

function withoutSlash(url: string): string {
  return url.replace(/\/+$/, "");
}
