import { Agent, type IncomingMessage, request as sendRequest } from "node:http";
import { clientSocketPath, LOCAL_HOST } from "./local-device.ts";
import { parseReadFrontHeader, READ_FRONT_HEADER, readAgeScope } from "./read-front.ts";

/** An HTTP operation of the platform's shape. */
export type Fetch = typeof globalThis.fetch;

/** Carries one value through all repeats of a write, so that the backend does it once. */
export const REQUEST_ID_HEADER = "x-quillmere-request";

/** These answers never have a body, and a `Response` refuses to be made with one. */
const WITHOUT_BODY = new Set([204, 304]);

/** Sends requests over the daemon's socket. Answers are read whole; deadlines come with the signal. */
export function socketFetch(socket: string): Fetch {
  const socketPath = clientSocketPath(socket);
  return async (input, init) => {
    const request = await readRequest(input, init);
    const scope = readAgeScope.getStore();
    const mayRepeat = request.method === "GET" || REQUEST_ID_HEADER in request.headers;
    const answer = await exchange(socketPath, request, mayRepeat);
    const read = parseReadFrontHeader(answer.headers.get(READ_FRONT_HEADER) ?? "");
    if (scope && read) scope.read = read;
    return answer;
  };
}

/** Calls come every few seconds, and a connection costs more than most of them. */
const keptConnections = new Agent({ keepAlive: true });

/**
 * A kept connection may end just when it is used. The request is then sent again, which only reads and
 * writes with an id may be.
 */
function exchange(socketPath: string, asked: Asked, mayRepeat: boolean): Promise<Response> {
  const { signal, body, ...rest } = asked;
  return new Promise((resolve, reject) => {
    const agent = mayRepeat ? keptConnections : false;
    const request = sendRequest({ socketPath, ...rest, agent });
    const abort = () => request.destroy(abortReason(signal));
    const fail = (error: unknown) => {
      if (signal?.aborted) reject(abortReason(signal));
      else if (request.reusedSocket) resolve(exchange(socketPath, asked, false));
      else reject(error);
    };
    request.on("error", fail);
    request.on("response", (response) => readResponse(response).then(resolve, fail));
    request.on("close", () => signal?.removeEventListener("abort", abort));
    if (signal?.aborted) abort();
    else signal?.addEventListener("abort", abort, { once: true });
    request.end(body);
  });
}

type Asked = Awaited<ReturnType<typeof readRequest>>;

async function readRequest(input: string | URL | Request, init: RequestInit | undefined) {
  const given = input instanceof Request ? input : undefined;
  const url = new URL(given ? given.url : String(input), `http://${LOCAL_HOST}`);
  const headers: Record<string, string> = {};
  new Headers(init?.headers ?? given?.headers).forEach((value, name) => {
    headers[name] = value;
  });
  const body = await readBody(init?.body);
  if (body !== undefined) headers["content-length"] = String(Buffer.byteLength(body));
  headers.host = LOCAL_HOST;
  return {
    path: `${url.pathname}${url.search}`,
    method: init?.method ?? given?.method ?? "GET",
    headers,
    body,
    signal: init?.signal ?? given?.signal,
  };
}

async function readBody(body: RequestInit["body"]): Promise<string | Buffer | undefined> {
  if (body === undefined || body === null) return undefined;
  if (typeof body === "string") return body;
  return Buffer.from(await new Response(body).arrayBuffer());
}

async function readResponse(response: IncomingMessage): Promise<Response> {
  const chunks: Buffer[] = [];
  for await (const chunk of response) chunks.push(chunk);
  const headers = new Headers();
  for (const [name, values] of Object.entries(response.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  const status = response.statusCode ?? 500;
  const body = WITHOUT_BODY.has(status) ? null : Buffer.concat(chunks);
  return new Response(body, { status, headers });
}

function abortReason(signal: AbortSignal | null | undefined): Error {
  return signal?.reason instanceof Error ? signal.reason : new Error("aborted");
}
