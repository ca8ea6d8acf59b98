import type { Environment } from "@quillmere/computer/environment.ts";
import { BUILD_SETTINGS } from "../build-settings.ts";
import type { Fetch } from "../socket-fetch.ts";

export const USAGE_ACTIVE_PATH = "/v1/usage/active";
export const USAGE_DAILY_PATH = "/v1/usage/daily";
const ACTIVE_PING_TIMEOUT_MS = 3_000;

export function usageUrl(
  env: Environment,
  path: typeof USAGE_ACTIVE_PATH | typeof USAGE_DAILY_PATH = USAGE_ACTIVE_PATH,
): string {
  const base = env.QUILLMERE_USAGE_URL?.trim() || BUILD_SETTINGS.usageUrl;
  return `${base.replace(/\/+$/, "")}${path}`;
}

export interface PostOptions {
  fetch?: Fetch;
  timeoutMs?: number;
}

/** The status of the answer, or nothing when none came in time. */
export async function postPing(
  url: string,
  ping: unknown,
  { fetch = globalThis.fetch, timeoutMs = ACTIVE_PING_TIMEOUT_MS }: PostOptions,
): Promise<number | undefined> {
  try {
    const response = await fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(ping),
      signal: AbortSignal.timeout(timeoutMs),
    });
    await response.body?.cancel();
    return response.status;
  } catch {
    return undefined;
  }
}

export function isAccepted(status: number | undefined): boolean {
  return status !== undefined && status < 300;
}
