import type { Environment } from "@quillmere/computer/environment.ts";
import type { AppConfig } from "../../shared/app-config.ts";

const DEVELOPMENT_WEB_URL = "http://localhost:3000";

export function isValidWebUrl(value: unknown): value is string {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url?.protocol === "http:" || url?.protocol === "https:";
}

/** The web app's address as a person set it, in the app's settings or in the environment. */
export function explicitWebUrl(
  config: Pick<AppConfig, "webUrl">,
  env: Environment,
): string | undefined {
  return [config.webUrl, env.QUILLMERE_WEB_URL].find(isValidWebUrl);
}

export function resolveWebUrl(config: Pick<AppConfig, "webUrl">, env: Environment): string {
  return explicitWebUrl(config, env) ?? DEVELOPMENT_WEB_URL;
}

/** The web app that belongs to a hosted API: "app-eu.…" stands beside "api-eu.…". */
export function webUrlFor(
  apiUrl: string | null,
  { explicit, fallback }: { explicit: string | undefined; fallback: string },
): string {
  if (explicit !== undefined) return explicit;
  const api = apiUrl === null ? null : URL.parse(apiUrl);
  if (!api || !/^api[.-]/.test(api.hostname)) return fallback;
  return `${api.protocol}//${api.host.replace("api", "app")}`;
}

/** Where the system's browser goes for a path of the web app: never to another host. */
export function webPathUrl(webUrl: string, path: string | undefined): string {
  const { origin } = new URL(webUrl);
  if (!path?.startsWith("/") || path.startsWith("//")) return origin;
  const url = URL.parse(path, origin);
  return url?.origin === origin ? url.href : origin;
}

/** Whether two addresses lead to one server. What is no address counts by its text. */
export function sameOrigin(first: string, second: string): boolean {
  const [a, b] = [URL.parse(first), URL.parse(second)];
  return a && b ? a.origin === b.origin : first === second;
}

/** A server as a sentence names it. */
export function hostLabel(url: string): string {
  return URL.parse(url)?.host ?? url;
}
