import { createHash, randomBytes } from "node:crypto";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import { z } from "zod";
import { readAnswerText } from "./answer-text.ts";
import type { KeySet } from "./credential.ts";

export type Fetch = typeof globalThis.fetch;

/** No request to the issuer may hold up a sign-in or a refresh for longer. */
const TIMEOUT_MS = 10_000;
/** Whoever refreshes during this time after a request without an answer is told so at once. */
const SILENCE_MS = 30_000;

/** The issuer refused what it was given: asking again with the same will not help. */
export class OAuthRejectedError extends Error {
  override readonly name = "OAuthRejectedError";
}

const Tokens = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().min(1).optional(),
});
const Refusal = z.object({ error: z.string(), error_description: z.string().optional() });
const SigningKeys = z.looseObject({ keys: z.array(z.unknown()) });
const UserInfo = z.object({
  sub: z.string(),
  name: z.string().min(1).optional().catch(undefined),
  email: z.string().min(1).optional().catch(undefined),
});

export interface IssuedTokens {
  accessToken: string;
  refreshToken?: string;
}

/** A secret that stays here, and its digest that goes along with the person's browser. */
export function makePkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString("base64url");
  return { verifier, challenge: createHash("sha256").update(verifier).digest("base64url") };
}

export function makeState(): string {
  return randomBytes(24).toString("base64url");
}

export function authorizationUrl({
  issuer,
  clientId,
  redirectUri,
  challenge,
  state,
  prompt,
}: {
  issuer: string;
  clientId: string;
  redirectUri: string;
  challenge: string;
  state: string;
  prompt?: string;
}): string {
  const query = new URLSearchParams({
    response_type: "code",
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: "openid profile email offline_access",
    code_challenge: challenge,
    code_challenge_method: "S256",
    state,
    ...(prompt && { prompt }),
  });
  return `${issuer}/oauth/authorize?${query}`;
}

export function exchangeCode({
  issuer,
  clientId,
  code,
  verifier,
  redirectUri,
  fetchImpl,
}: {
  issuer: string;
  clientId: string;
  code: string;
  verifier: string;
  redirectUri: string;
  fetchImpl: Fetch;
}): Promise<IssuedTokens> {
  const grant = { grant_type: "authorization_code", code, redirect_uri: redirectUri };
  return requestTokens(
    issuer,
    { ...grant, client_id: clientId, code_verifier: verifier },
    fetchImpl,
  );
}

/** When each issuer was asked that then kept silent. */
const askedInVain = new Map<string, number>();

export function noteSilence(issuer: string, askedAt: number): void {
  askedInVain.set(issuer, askedAt);
}

export function isSilent(issuer: string, now: number): boolean {
  const sinceMs = now - (askedInVain.get(issuer) ?? Number.NEGATIVE_INFINITY);
  return sinceMs >= 0 && sinceMs < SILENCE_MS;
}

/**
 * Throws `OAuthRejectedError` when the issuer refuses the refresh token, and another error when it
 * does not answer in time.
 */
export async function refreshAccessToken({
  issuer,
  clientId,
  refreshToken,
  fetchImpl,
  nowMs = Date.now,
}: {
  issuer: string;
  clientId: string;
  refreshToken: string;
  fetchImpl: Fetch;
  nowMs?: () => number;
}): Promise<IssuedTokens> {
  const askedAt = nowMs();
  if (isSilent(issuer, askedAt)) throw new Error("The sign-in service does not answer.");
  const grant = { grant_type: "refresh_token", refresh_token: refreshToken, client_id: clientId };
  try {
    const tokens = await requestTokens(issuer, grant, fetchImpl);
    askedInVain.delete(issuer);
    return tokens;
  } catch (error) {
    if (error instanceof Error && error.name === "TimeoutError") noteSilence(issuer, askedAt);
    throw error;
  }
}

async function requestTokens(
  issuer: string,
  grant: Record<string, string>,
  fetchImpl: Fetch,
): Promise<IssuedTokens> {
  const response = await fetchImpl(`${issuer}/oauth/token`, {
    method: "POST",
    body: new URLSearchParams(grant),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const answer = parseJson(await readAnswerText(response));
  const refusal = Refusal.safeParse(answer).data;
  if (refusal && (response.status === 400 || response.status === 401)) {
    throw new OAuthRejectedError(refusalText(refusal, Object.values(grant)));
  }
  const tokens = response.ok ? Tokens.safeParse(answer).data : undefined;
  if (!tokens) throw unexpected(response);
  return { accessToken: tokens.access_token, refreshToken: tokens.refresh_token };
}

/** An issuer may quote what it refused; that never reaches a file or a screen. */
function refusalText({ error, error_description }: z.infer<typeof Refusal>, sent: string[]) {
  const text = error_description ? `${error}: ${error_description}` : error;
  return sent
    .filter((value) => value.length > 20)
    .reduce((kept, value) => kept.replaceAll(value, "…"), text);
}

export function fetchJwks(issuer: string, fetchImpl: Fetch): Promise<KeySet> {
  return fetchRecord(SigningKeys, `${issuer}/.well-known/jwks.json`, fetchImpl);
}

export interface Profile {
  userId: string;
  displayName?: string;
  email?: string;
}

export async function fetchUserInfo(
  issuer: string,
  accessToken: string,
  fetchImpl: Fetch,
): Promise<Profile> {
  const headers = { authorization: `Bearer ${accessToken}` };
  const info = await fetchRecord(UserInfo, `${issuer}/oauth/userinfo`, fetchImpl, headers);
  return { userId: info.sub, displayName: info.name, email: info.email };
}

async function fetchRecord<Answer>(
  form: z.ZodType<Answer>,
  url: string,
  fetchImpl: Fetch,
  headers?: Record<string, string>,
): Promise<Answer> {
  const response = await fetchImpl(url, { headers, signal: AbortSignal.timeout(TIMEOUT_MS) });
  const answer = form.safeParse(parseJson(await readAnswerText(response)));
  if (!response.ok || !answer.success) throw unexpected(response);
  return answer.data;
}

function unexpected({ status }: Response): Error {
  return new Error(`the sign-in service answered ${status}`);
}
