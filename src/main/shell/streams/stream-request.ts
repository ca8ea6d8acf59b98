import type { IncomingMessage } from "node:http";
import { clientSocketPath, LOCAL_HOST } from "@quillmere/api-client/local-paths.ts";
import { http, requestTo } from "@quillmere/auth-client/node-http.ts";
import type { StreamFrame, StreamPath } from "../../../shared/channels.ts";
import type { Splitter } from "./splitters.ts";
import type { StreamTarget } from "./stream-target.ts";

const UNREACHABLE = "Could not reach Quillmere. Try again in a moment.";

export interface StreamOptions {
  target: StreamTarget;
  path: StreamPath;
  /** As the window sent it. */
  body: unknown;
  clientHeader: string;
  signal: AbortSignal;
  onData: (value: unknown) => void;
  /** Settles once the window had time for all data so far. */
  isHeard: () => Promise<void>;
}

export type FinalFrame = Exclude<StreamFrame, { kind: "data" }>;

/** Sends one request on a connection of its own, and answers as soon as the status is there. */
export function ask(
  { target, signal }: Pick<StreamOptions, "target" | "signal">,
  {
    payload,
    ...request
  }: { method: string; path: string; headers: Record<string, string>; payload?: string },
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const options = { method: request.method, headers: request.headers, signal, agent: false };
    const sent =
      target.kind === "local"
        ? http.request({
            ...options,
            socketPath: clientSocketPath(target.socket),
            path: request.path,
            headers: { ...request.headers, host: LOCAL_HOST },
          })
        : requestTo(new URL(request.path, target.url), options);
    sent.once("response", resolve);
    // Also what goes wrong after the answer began: its reader hears of that too.
    sent.on("error", reject);
    sent.end(payload);
  });
}

export function isOk({ statusCode = 500 }: IncomingMessage): boolean {
  return statusCode >= 200 && statusCode < 300;
}

/**
 * Hands a whole answer to a splitter, and says how it ended. Never faster than the window takes it: else
 * a service that talks without end fills the memory.
 */
export async function readInto(
  splitter: Splitter,
  answer: IncomingMessage,
  { isHeard }: Pick<StreamOptions, "isHeard">,
): Promise<FinalFrame> {
  for await (const chunk of answer) {
    splitter.push(chunk);
    await isHeard();
  }
  splitter.end();
  return { kind: "end" };
}

/** No answer was had, or it broke off. */
export function unreachable(): FinalFrame {
  return { kind: "error", status: null, code: null, message: UNREACHABLE };
}

export function refused(
  { statusCode = 500 }: { statusCode?: number },
  message = UNREACHABLE,
): FinalFrame {
  return { kind: "error", status: statusCode, code: codeFor(statusCode), message };
}

/** The procedures' code for an HTTP status. */
function codeFor(status: number): string | null {
  if (status >= 500) return "INTERNAL_SERVER_ERROR";
  return CODES.get(status) ?? null;
}

const CODES: ReadonlyMap<number, string> = new Map([
  [400, "BAD_REQUEST"],
  [401, "UNAUTHORIZED"],
  [403, "FORBIDDEN"],
  [404, "NOT_FOUND"],
  [429, "TOO_MANY_REQUESTS"],
]);
