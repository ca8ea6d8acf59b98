import type { IncomingMessage } from "node:http";
import { http } from "@quillmere/auth-client/node-http.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { clientSocketPath, LOCAL_HOST, localPaths, localToken } from "./local-paths.ts";

/** Carries one value through all repeats of a write, so that the backend does it once. */
export const REQUEST_ID_HEADER = "x-quillmere-request";

interface RequestExtras {
  /** Their names in small letters. */
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal | null;
}

export interface SocketRequest extends RequestExtras {
  /** With its query. */
  path: string;
  method?: string;
  body?: string | Buffer;
}

export interface SocketAnswer {
  status: number;
  headers: NodeJS.Dict<string[]>;
  body: Buffer<ArrayBuffer>;
}

/** Calls come every few seconds, and a connection costs more than most of them. */
const keptConnections = new http.Agent({ keepAlive: true });

/** What the daemon answers to an action. */
export type DaemonAnswer<Result> =
  | { result: Result; error?: undefined }
  | { result?: undefined; error: { code: string; message: string } };

/** `POST /local/<family>/<action>`, as this computer's person. Answers nothing that it cannot read. */
export async function postToDaemon<Result>(
  action: string,
  body: object,
  { env, headers, signal }: RequestExtras & { env: Environment },
): Promise<{ status: number; answer: DaemonAnswer<Result> | undefined }> {
  const { status, body: text } = await askSocket(localPaths(env).socket, {
    path: `/local/${action}`,
    method: "POST",
    headers: {
      ...headers,
      authorization: `Bearer ${localToken(env)}`,
      "content-type": "application/json",
    },
    body: JSON.stringify(body),
    signal,
  });
  try {
    return { status, answer: JSON.parse(text.toString()) };
  } catch {
    return { status, answer: undefined };
  }
}

/** Asks whoever listens on a socket. Answers are read whole; deadlines come with the signal. */
export function askSocket(socket: string, request: SocketRequest): Promise<SocketAnswer> {
  const { method = "GET", headers = {} } = request;
  const mayRepeat = method === "GET" || REQUEST_ID_HEADER in headers;
  return exchange(clientSocketPath(socket), request, mayRepeat);
}

/**
 * A kept connection may end just when it is used. The request is then sent again, which only reads and
 * writes with an id may be.
 */
function exchange(
  socketPath: string,
  asked: SocketRequest,
  mayRepeat: boolean,
): Promise<SocketAnswer> {
  const { path, method, body, signal } = asked;
  const length = body === undefined ? {} : { "content-length": String(Buffer.byteLength(body)) };
  const headers = { ...asked.headers, ...length, host: LOCAL_HOST };
  return new Promise((resolve, reject) => {
    const agent = mayRepeat ? keptConnections : false;
    const request = http.request({ socketPath, path, method, headers, agent });
    const abort = () => request.destroy(abortReason(signal));
    const fail = (error: unknown) => {
      if (signal?.aborted) reject(abortReason(signal));
      else if (request.reusedSocket) resolve(exchange(socketPath, asked, false));
      else reject(error);
    };
    request.on("error", fail);
    request.on("response", (response) => readAnswer(response).then(resolve, fail));
    request.on("close", () => signal?.removeEventListener("abort", abort));
    if (signal?.aborted) abort();
    else signal?.addEventListener("abort", abort, { once: true });
    request.end(body);
  });
}

async function readAnswer(response: IncomingMessage): Promise<SocketAnswer> {
  const chunks: Buffer[] = [];
  for await (const chunk of response) chunks.push(chunk);
  const { statusCode = 500, headersDistinct } = response;
  return { status: statusCode, headers: headersDistinct, body: Buffer.concat(chunks) };
}

function abortReason(signal: AbortSignal | null | undefined): Error {
  return signal?.reason instanceof Error ? signal.reason : new Error("aborted");
}
