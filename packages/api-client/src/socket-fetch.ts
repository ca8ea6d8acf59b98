import { askSocket, type SocketAnswer, type SocketRequest } from "./ask-daemon.ts";
import { LOCAL_API_URL } from "./local-paths.ts";
import { parseReadFrontHeader, READ_FRONT_HEADER, readAgeScope } from "./read-front.ts";

/** An HTTP operation of the platform's shape. */
export type Fetch = typeof globalThis.fetch;

/** What the calls of procedures need of `fetch`. */
export type Send<Answer extends PlainAnswer> = (
  url: string,
  request?: Omit<SocketRequest, "path" | "body"> & { body?: string },
) => Promise<Answer>;

/** What they read of a `Response`. */
export type PlainAnswer = Pick<Response, "ok" | "status" | "body" | "text"> & {
  headers: Pick<Headers, "get">;
};

/** These answers never have a body, and a `Response` refuses to be made with one. */
const WITHOUT_BODY = new Set([204, 304]);

/** Sends requests over the daemon's socket. Answers are read whole; deadlines come with the signal. */
export function socketFetch(socket: string): Fetch {
  return async (input, init) => responseOf(await ask(socket, await readRequest(input, init)));
}

/**
 * The same for procedures. A real `Response` would load the library behind `fetch`, which takes longer
 * than Node itself needs to start.
 */
export function socketSend(socket: string): Send<PlainAnswer> {
  return async (url, request) => {
    const { pathname, search } = new URL(url);
    const path = `${pathname}${search}`;
    const { status, headers, body } = await ask(socket, { ...request, path });
    return {
      ok: status >= 200 && status < 300,
      status,
      headers: { get: (name) => headers[name]?.join(", ") ?? null },
      body: null,
      text: async () => body.toString(),
    };
  };
}

async function ask(socket: string, request: SocketRequest): Promise<SocketAnswer> {
  const scope = readAgeScope.getStore();
  const answer = await askSocket(socket, request);
  const read = parseReadFrontHeader(answer.headers[READ_FRONT_HEADER]?.join(", ") ?? "");
  if (scope && read) scope.read = read;
  return answer;
}

async function readRequest(input: string | URL | Request, init: RequestInit | undefined) {
  const given = input instanceof Request ? input : undefined;
  const url = new URL(given ? given.url : String(input), LOCAL_API_URL);
  const headers: Record<string, string> = {};
  new Headers(init?.headers ?? given?.headers).forEach((value, name) => {
    headers[name] = value;
  });
  return {
    path: `${url.pathname}${url.search}`,
    method: init?.method ?? given?.method ?? "GET",
    headers,
    body: await readBody(init?.body),
    signal: init?.signal ?? given?.signal,
  };
}

async function readBody(body: RequestInit["body"]): Promise<string | Buffer | undefined> {
  if (body === undefined || body === null) return undefined;
  if (typeof body === "string") return body;
  return Buffer.from(await new Response(body).arrayBuffer());
}

function responseOf({ status, headers: given, body }: SocketAnswer): Response {
  const headers = new Headers();
  for (const [name, values] of Object.entries(given)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  return new Response(WITHOUT_BODY.has(status) ? null : body, { status, headers });
}
