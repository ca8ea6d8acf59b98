import { setTimeout as sleep } from "node:timers/promises";
import type { Environment } from "@quillmere/computer/environment.ts";
import { waitForLockFolder } from "@quillmere/computer/files/lock-folder.ts";
import { verifyAccessToken } from "./access-token.ts";
import {
  type Credential,
  credentialsPath,
  readCredentials,
  writeCredentials,
} from "./credential.ts";
import {
  type Fetch,
  fetchJwks,
  isSilent,
  noteSilence,
  OAuthRejectedError,
  refreshAccessToken,
} from "./oauth.ts";

const HOUR_MS = 3_600_000;
const DEFAULT_GRACE_MS = 168 * HOUR_MS;
/** The last moment that a date can name. */
const END_OF_TIME_MS = 8.64e15;
/** How long a refused refresh token is not tried again. */
const REJECTION_RETRY_MS = 15 * 60_000;
const MAX_DETAIL = 300;
/** How long a request waits for a new token while the present one is still good. */
const PATIENCE_MS = 3_000;
/** Longer than a refresh can take. */
const REFRESH_LOCK = { attempts: 600, pauseMs: 50 };

interface SignedInPerson {
  userId: string;
  displayName?: string;
  email?: string;
  lastVerifiedAt: string;
}

/** What this computer knows of its sign-in, also without the network. */
export type AuthState =
  | ({ status: "verified" } & SignedInPerson)
  /** The token expired and the issuer is out of reach. */
  | ({ status: "grace"; graceUntil: string } & SignedInPerson)
  | { status: "signed-out"; reason: "no-credentials" | "revoked" | "grace-exhausted" };

export interface AuthStateOptions {
  env: Environment;
  path?: string;
  nowMs?: () => number;
  fetchImpl?: Fetch;
  graceMs?: number;
  forceRefresh?: boolean;
  /** Refreshes a token that expires within this time. */
  refreshWithinMs?: number;
  lock?: RefreshLockSettings;
}

export async function resolveAuthState({
  env,
  path = credentialsPath(env),
  nowMs = Date.now,
  fetchImpl = globalThis.fetch,
  graceMs = gracePeriodMs(env),
  forceRefresh = false,
  refreshWithinMs = 0,
  lock = REFRESH_LOCK,
}: AuthStateOptions): Promise<AuthState> {
  const held = readCredentials(path);
  if (!held) return { status: "signed-out", reason: "no-credentials" };
  // A forced refresh follows a refusal: the present token is worth nothing then.
  const token = forceRefresh ? undefined : verifyAccessToken(held.accessToken, held);
  const expiresAtMs = token?.expiresAtMs ?? 0;
  if (expiresAtMs > nowMs() + refreshWithinMs) return verified(held);
  if (isRefusedForNow(held, nowMs())) {
    return expiresAtMs > nowMs() ? verified(held) : { status: "signed-out", reason: "revoked" };
  }
  if (held.refreshToken && !isSilent(held.issuer, nowMs())) {
    const wantValidForMs = forceRefresh ? 0 : refreshWithinMs;
    const refresh = withRefreshLock(
      path,
      () => refreshUnderLock(path, held, { nowMs, fetchImpl, wantValidForMs }),
      lock,
    );
    const isGood = expiresAtMs > nowMs();
    const refreshed = await (isGood ? inTime(refresh, held.issuer, nowMs()) : refresh);
    if (refreshed) return refreshed;
  }
  if (expiresAtMs > nowMs()) return verified(held);
  const graceUntilMs = Math.min(Date.parse(held.lastVerifiedAt) + graceMs, END_OF_TIME_MS);
  if (nowMs() <= graceUntilMs) {
    const graceUntil = new Date(graceUntilMs).toISOString();
    return { ...personOf(held), status: "grace", graceUntil };
  }
  return { status: "signed-out", reason: "grace-exhausted" };
}

/**
 * Answers nothing once patience ends. The refresh goes on: its answer holds the only refresh token
 * that is good from then on.
 */
async function inTime(
  refresh: Promise<AuthState | undefined>,
  issuer: string,
  askedAt: number,
): Promise<AuthState | undefined> {
  const patience = sleep(PATIENCE_MS, "over" as const, { ref: false });
  const first = await Promise.race([refresh, patience]);
  if (first !== "over") return first;
  noteSilence(issuer, askedAt);
  return undefined;
}

function gracePeriodMs(env: Environment): number {
  const hours = Number(env.QUILLMERE_AUTH_GRACE_HOURS?.trim() || Number.NaN);
  return Number.isFinite(hours) && hours >= 0 ? hours * HOUR_MS : DEFAULT_GRACE_MS;
}

interface RefreshLockSettings {
  attempts: number;
  pauseMs: number;
}

/**
 * Answers nothing when another process holds the lock for longer than a refresh can take, or when
 * the disk takes no lock: it would not take the new tokens either.
 */
async function withRefreshLock<Result>(
  path: string,
  work: () => Promise<Result>,
  { attempts, pauseMs }: RefreshLockSettings,
): Promise<Result | undefined> {
  const release = await waitForLockFolder(`${path}.refresh`, { attempts, pauseMs }).catch(
    () => undefined,
  );
  if (!release) return undefined;
  try {
    return await work();
  } finally {
    release();
  }
}

interface IssuerRequest {
  nowMs: () => number;
  fetchImpl: Fetch;
}

/**
 * Spends the refresh token, unless another process did so while this one waited. Answers nothing
 * when the issuer could not be reached.
 */
async function refreshUnderLock(
  path: string,
  held: Credential,
  { wantValidForMs, ...request }: IssuerRequest & { wantValidForMs: number },
): Promise<AuthState | undefined> {
  const { nowMs } = request;
  const file = readCredentials(path);
  if (!file) return { status: "signed-out", reason: "no-credentials" };
  const isFresh = (credential: Credential) => {
    const token = verifyAccessToken(credential.accessToken, credential);
    return token !== undefined && token.expiresAtMs > nowMs() + wantValidForMs;
  };
  if (file.accessToken !== held.accessToken && isFresh(file)) return verified(file);
  if (isRefusedForNow(file, nowMs())) return { status: "signed-out", reason: "revoked" };
  if (!file.refreshToken) return undefined;

  const refreshed = await refreshCredential(file, file.refreshToken, request).catch(
    (error: unknown) => (error instanceof OAuthRejectedError ? error : undefined),
  );
  if (!refreshed) return undefined;
  // Signed out or signed in anew meanwhile: these tokens belong to nobody now.
  const current = readCredentials(path);
  if (!current) return { status: "signed-out", reason: "no-credentials" };
  if (current.accessToken !== file.accessToken) {
    return isFresh(current) ? verified(current) : undefined;
  }

  if (refreshed instanceof OAuthRejectedError) {
    return markRejected(file, path, refreshed.message, nowMs());
  }
  if (verifyAccessToken(refreshed.accessToken, refreshed)?.userId !== file.userId) {
    return markRejected(file, path, "the refreshed access token did not verify", nowMs());
  }
  const lastVerifiedAt = new Date(nowMs()).toISOString();
  const credential = { ...refreshed, lastVerifiedAt };
  try {
    writeCredentials(credential, path);
  } catch {
    return undefined;
  }
  return verified(credential);
}

async function refreshCredential(
  file: Credential,
  refreshToken: string,
  request: IssuerRequest,
): Promise<Credential> {
  const { issuer, clientId } = file;
  // At the same time: the old refresh token may be spent now, so the new one must not wait long.
  const keys = fetchJwks(issuer, request.fetchImpl).catch(() => file.jwks);
  const tokens = await refreshAccessToken({ issuer, clientId, refreshToken, ...request });
  return {
    ...file,
    accessToken: tokens.accessToken,
    refreshToken: tokens.refreshToken ?? refreshToken,
    jwks: await keys,
    refreshRejected: undefined,
  };
}

/** Every process of this computer sees the refusal, and none asks the issuer again for a while. */
function markRejected(file: Credential, path: string, detail: string, now: number): AuthState {
  const refreshRejected = { at: new Date(now).toISOString(), detail: detail.slice(0, MAX_DETAIL) };
  try {
    writeCredentials({ ...file, refreshRejected }, path);
  } catch {
    // The answer is signed out all the same.
  }
  return { status: "signed-out", reason: "revoked" };
}

function isRefusedForNow({ refreshRejected }: Credential, now: number): boolean {
  if (!refreshRejected) return false;
  const sinceMs = now - Date.parse(refreshRejected.at);
  // Far in the future means that the clock was set back. An unreadable time never falls due.
  return !(sinceMs >= REJECTION_RETRY_MS || sinceMs < -REJECTION_RETRY_MS);
}

function verified(credential: Credential): AuthState {
  return { ...personOf(credential), status: "verified" };
}

function personOf({ userId, displayName, email, lastVerifiedAt }: Credential): SignedInPerson {
  return { userId, displayName, email, lastVerifiedAt };
}
