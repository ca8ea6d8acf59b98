import type { ClientRequest, IncomingMessage, RequestOptions } from "node:http";

/**
 * Node's own `http`. An `import` asks it for everything that it exports, and so also loads the library
 * behind `fetch`: 30 ms, more than Node itself needs to start, and 4 MB in each thread.
 */
export const http = process.getBuiltinModule("node:http");

/** Begins a request. What `https:` needs, 2 MB, is loaded with the first of its addresses. */
export function requestTo(
  url: URL,
  options: RequestOptions,
  onAnswer?: (answer: IncomingMessage) => void,
): ClientRequest {
  const { request } = url.protocol === "https:" ? process.getBuiltinModule("node:https") : http;
  return request(url, options, onAnswer);
}
