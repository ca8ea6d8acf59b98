import type { Environment } from "@quillmere/computer/environment.ts";
import { isJsonWebToken, verifyAccessToken } from "./access-token.ts";
import {
  browserUnavailable,
  defaultOpenBrowser,
  elsewhereHint,
  isWsl,
  type OpenBrowser,
} from "./browser-opener.ts";
import {
  CALLBACK_PATH,
  LOOPBACK_PORTS,
  letGo,
  listenOnKnownPort,
  waitForCallback,
} from "./callback.ts";
import { type Credential, credentialsPath, writeCredentials } from "./credential.ts";
import { isNoAnswer } from "./no-answer.ts";
import { http } from "./node-http.ts";
import {
  authorizationUrl,
  exchangeCode,
  type Fetch,
  fetchJwks,
  fetchUserInfo,
  makePkcePair,
  makeState,
  type Profile,
} from "./oauth.ts";

const BROWSER_WAIT_MS = 300_000;

export interface LoginOptions {
  env: Environment;
  issuer: string;
  clientId: string;
  apiUrl?: string;
  /** Where the credential is written. */
  path?: string;
  ports?: readonly number[];
  /** "select_account" lets the person pick another account. */
  prompt?: string;
  /** Where an address may be pasted; null turns that off. */
  input?: NodeJS.ReadableStream | null;
  /** False never opens a browser, true opens one even where this computer seems to have none. */
  browser?: boolean;
  openBrowser?: OpenBrowser;
  wsl?: boolean;
  timeoutMs?: number;
  signal?: AbortSignal;
  /**
   * Lines for the person who waits at a terminal. They carry the address to sign in at, with its
   * one-time state, so they belong in no log file.
   */
  log?: (line: string) => void;
  fetchImpl?: Fetch;
  nowMs?: () => number;
}

/**
 * Signs a person in through their browser and keeps the credential. Rejects with a sentence for the
 * person; an earlier credential then stays as it was.
 */
export async function runLogin(options: LoginOptions): Promise<Profile> {
  const { env, clientId, log = () => {}, fetchImpl = globalThis.fetch } = options;
  const issuer = options.issuer.replace(/\/+$/, "");
  const { verifier, challenge } = makePkcePair();
  const state = makeState();
  const server = http.createServer();
  const port = await listenOnKnownPort(server, options.ports ?? LOOPBACK_PORTS);
  try {
    const redirectUri = `http://127.0.0.1:${port}${CALLBACK_PATH}`;
    const { prompt } = options;
    const url = authorizationUrl({ issuer, clientId, redirectUri, challenge, state, prompt });
    const input = options.input === undefined ? terminalInput() : options.input;
    sendToBrowser({ url, port, canPaste: input !== null, log, options });
    const code = await waitForCallback({
      server,
      state,
      timeoutMs: options.timeoutMs ?? BROWSER_WAIT_MS,
      input,
      log,
      signal: options.signal,
    });
    return await completeSignIn({
      issuer,
      clientId,
      code,
      verifier,
      redirectUri,
      path: options.path ?? credentialsPath(env),
      fetchImpl,
      apiUrl: options.apiUrl,
      nowMs: options.nowMs,
    });
  } finally {
    letGo(server);
  }
}

function terminalInput(): NodeJS.ReadableStream | null {
  return process.stdin.isTTY ? process.stdin : null;
}

function sendToBrowser({
  url,
  port,
  canPaste,
  log,
  options: { env, browser, openBrowser, wsl = isWsl(env) },
}: {
  url: string;
  port: number;
  canPaste: boolean;
  log: (line: string) => void;
  options: LoginOptions;
}): void {
  const windowsBrowser = wsl && !env.SSH_CONNECTION && !env.SSH_TTY;
  const hint = elsewhereHint(port, canPaste, windowsBrowser);
  const canShow = browser === true || !browserUnavailable(env, { wsl });
  const open =
    browser === false ? undefined : (openBrowser ?? (canShow && defaultOpenBrowser(env)));
  if (!open) {
    const where = windowsBrowser ? "Open this link" : "Open this link on any device";
    log(`${where} to sign in:\n  ${url}\n${hint}`);
    return;
  }
  log(`Opening your browser to sign in. If it does not open, go to:\n  ${url}`);
  let isTold = false;
  open(url, () => {
    if (isTold) return;
    isTold = true;
    const link = windowsBrowser ? "" : "Open the link above on any device. ";
    log(`No browser opened here. ${link}${hint}`);
  });
}

/** Everything after a code has arrived, however it did. */
async function completeSignIn({
  issuer,
  clientId,
  code,
  verifier,
  redirectUri,
  path,
  fetchImpl,
  apiUrl,
  nowMs = Date.now,
}: {
  issuer: string;
  clientId: string;
  code: string;
  verifier: string;
  redirectUri: string;
  path: string;
  fetchImpl: Fetch;
  apiUrl?: string;
  nowMs?: () => number;
}): Promise<Profile> {
  const grant = { issuer, clientId, code, verifier, redirectUri, fetchImpl };
  const { accessToken, refreshToken } = await exchangeCode(grant).catch(failSignIn);
  if (!isJsonWebToken(accessToken)) {
    throw new Error(
      "Clerk returned an opaque access token, and Quillmere needs JWT-format access tokens for offline verification. In the Clerk dashboard, set the OAuth application's access token format to JWT (see docs/authentication).",
    );
  }
  const jwks = await fetchJwks(issuer, fetchImpl).catch(failSignIn);
  const userId = verifyAccessToken(accessToken, { issuer, jwks })?.userId;
  if (!userId) {
    throw new Error(
      "The access token did not verify against the instance's JWKS. Check that CLERK_ISSUER matches the OAuth application's instance.",
    );
  }
  const info = await fetchUserInfo(issuer, accessToken, fetchImpl).catch(() => undefined);
  const { displayName, email } = info?.userId === userId ? info : {};
  const credential: Credential = {
    v: 1,
    issuer,
    clientId,
    apiUrl,
    userId,
    displayName,
    email,
    accessToken,
    refreshToken,
    jwks,
    lastVerifiedAt: new Date(nowMs()).toISOString(),
  };
  writeCredentials(credential, path);
  return { userId, displayName, email };
}

function failSignIn(cause: unknown): never {
  const said = cause instanceof Error ? cause.message : String(cause);
  const reason = isNoAnswer(cause) ? "the sign-in service did not answer" : said;
  const message = `Sign-in did not finish (${reason}). Run \`quillmere login\` to try again.`;
  throw new Error(message, { cause });
}
