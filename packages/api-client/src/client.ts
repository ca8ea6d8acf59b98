import { staticTokenSource, type TokenSource } from "@quillmere/auth-client/token-source.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { Contract } from "@quillmere/schema/procedures/contract.ts";
import {
  authedFetch,
  INTERACTIVE_RETRY,
  type RequestOptions,
  type RetryPolicy,
} from "./authed-fetch.ts";
import { LOCAL_API_URL, localPaths, localToken } from "./local-paths.ts";
import type { ProcedureCalls, ProcedureRouter } from "./procedure-calls.ts";
import { procedureCalls, procedureRouter } from "./protocol.ts";
import { type Fetch, type PlainAnswer, socketFetch, socketSend } from "./socket-fetch.ts";

/** The whole life of a streamed answer, not its first byte. */
const STREAM_TIMEOUT_MS = 600_000;
const STREAM_RETRY: RetryPolicy = { ...INTERACTIVE_RETRY, attempts: 1 };

export interface ApiClientOptions extends Omit<RequestOptions, "fetch"> {
  url: string;
  fetch?: Fetch;
  /** The daemon's, in place of `fetch`. */
  socket?: string;
  /** Needed for `LOCAL_API_URL` without a `fetch` or `socket` of one's own. */
  env?: Environment;
}

/** How a client reaches a backend. */
export type BackendAccess =
  | { kind: "hosted"; url: string; tokens: TokenSource }
  | { kind: "local"; socket: string; token: string };

export interface ApiClient<C = Contract> extends ProcedureCalls<C> {
  readonly url: string;
  /** What the workspace header names now. */
  readonly workspace: string | null;
  /** The same calls as `client.router.devices.register.mutate(input)`. */
  readonly router: ProcedureRouter<C>;
  /** One streamed POST; the answer comes back unread. */
  stream(path: string, body: unknown, signal?: AbortSignal): Promise<Response>;
  /** The same client for another workspace. Asking again answers the same one. */
  forWorkspace(workspace: string | null | undefined): ApiClient<C>;
}

/** The one way to a backend's procedures, hosted or Local. */
export function createApiClient<C = Contract>(options: ApiClientOptions): ApiClient<C> {
  const url = options.url.replace(/\/+$/, "");
  const hasWay = options.fetch !== undefined || options.socket !== undefined;
  if (url !== LOCAL_API_URL || hasWay) return clientFor({ ...options, url });
  if (!options.env) throw new Error("A client for Quillmere Local needs the environment.");
  return clientFor({
    ...options,
    url,
    socket: localPaths(options.env).socket,
    tokens: staticTokenSource(localToken(options.env)),
    workspace: null,
  });
}

export function openBackend<C = Contract>(
  access: BackendAccess,
  options: Partial<ApiClientOptions> = {},
): ApiClient<C> {
  if (access.kind === "hosted") {
    return createApiClient({ url: access.url, tokens: access.tokens, ...options });
  }
  return createApiClient({
    url: LOCAL_API_URL,
    tokens: staticTokenSource(access.token),
    socket: access.socket,
    ...options,
    workspace: null,
  });
}

function clientFor<C>(options: ApiClientOptions): ApiClient<C> {
  const { url, workspace, socket, fetch = globalThis.fetch } = options;
  const send = socket ? socketSend(socket) : fetch;
  const calls = procedureCalls<C>(url, authedFetch<PlainAnswer>({ ...options, fetch: send }));
  const streamFetch = authedFetch({
    ...options,
    fetch: socket ? socketFetch(socket) : fetch,
    retry: STREAM_RETRY,
    timeoutMs: STREAM_TIMEOUT_MS,
  });
  const others = new Map<string, ApiClient<C>>();
  const client: ApiClient<C> = {
    url,
    get workspace() {
      const named = typeof workspace === "function" ? workspace() : workspace;
      return typeof named === "string" ? named : null;
    },
    ...calls,
    router: procedureRouter(calls),
    stream: (path, body, signal) =>
      streamFetch(`${url}${path}`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
        signal,
      }),
    forWorkspace(asked) {
      const isFixed = typeof workspace !== "function" && !(workspace instanceof Error);
      if (isFixed && (workspace ?? null) === (asked ?? null)) return client;
      const known = others.get(asked ?? "");
      if (known) return known;
      const other = clientFor<C>({ ...options, workspace: asked });
      others.set(asked ?? "", other);
      return other;
    },
  };
  return client;
}
