import type { Server } from "node:http";
import { createInterface } from "node:readline";
import { errorCode } from "@quillmere/computer/files/error-code.ts";
import { type CallbackOutcome, callbackPage } from "./result-page.ts";

/** The identity provider compares redirect addresses letter by letter, so the ports are fixed. */
export const LOOPBACK_PORTS: readonly number[] = [51703, 51704, 51705];
export const CALLBACK_PATH = "/callback";

const HTML = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
const LET_GO_MS = 200;

/** What an address that the browser was sent to says about this sign-in. */
type CallbackReading =
  | { kind: "code"; code: string }
  | { kind: "error"; error: string }
  | { kind: "stale" }
  | { kind: "unrecognised" };

function readCallback(query: URLSearchParams, state: string): CallbackReading {
  const error = query.get("error");
  if (error) return { kind: "error", error };
  const code = query.get("code");
  if (!code) return { kind: "unrecognised" };
  return query.get("state") === state ? { kind: "code", code } : { kind: "stale" };
}

/** Binds to the first free port, on the IPv4 loopback only. */
export async function listenOnKnownPort(server: Server, ports: readonly number[]): Promise<number> {
  for (const port of ports) {
    if (!(await listensOn(server, port))) continue;
    const address = server.address();
    return address && typeof address === "object" ? address.port : port;
  }
  throw new Error(
    `Sign-in needs one of these local ports free, and all are in use: ${ports.join(", ")}. Close whatever is using them, then run \`quillmere login\` again.`,
  );
}

async function listensOn(server: Server, port: number): Promise<boolean> {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>();
  const fail = (error: Error) => {
    server.off("listening", succeed);
    if (errorCode(error) === "EADDRINUSE") resolve(false);
    else reject(error);
  };
  const succeed = () => {
    server.off("error", fail);
    resolve(true);
  };
  server.once("error", fail).once("listening", succeed).listen(port, "127.0.0.1");
  return promise;
}

export interface CallbackWait {
  server: Server;
  state: string;
  timeoutMs: number;
  /** Where the person may paste the address of a page that could not load. */
  input: NodeJS.ReadableStream | null;
  log: (line: string) => void;
  signal?: AbortSignal;
}

/** The code of the first valid callback. Settles once; the pages are served until the end. */
export function waitForCallback({
  server,
  state,
  timeoutMs,
  input,
  log,
  signal,
}: CallbackWait): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();

  server.on("request", (request, response) => {
    const address = URL.parse(request.url ?? "/", "http://127.0.0.1");
    if (address?.pathname !== CALLBACK_PATH) {
      response.writeHead(404).end();
      return;
    }
    const reading = readCallback(address.searchParams, state);
    const isOver = reading.kind === "code" || reading.kind === "error";
    response.writeHead(isOver ? 200 : 400, HTML).end(callbackPage(outcomeOf(reading)));
    if (reading.kind === "code") resolve(reading.code);
    if (reading.kind === "error") reject(refusal(reading.error));
  });

  const lines = input && createInterface({ input });
  lines?.on("line", (line) => {
    if (line.trim() === "") return;
    const reading = readCallback(pastedQuery(line), state);
    if (reading.kind === "code") resolve(reading.code);
    if (reading.kind === "error") reject(refusal(reading.error));
    if (reading.kind === "stale") {
      log(
        "That address is from a different sign-in. Paste the one from this sign-in, or run `quillmere login` again.",
      );
    }
    if (reading.kind === "unrecognised") {
      log(
        "That is not a sign-in address. Copy the whole address from the browser (it starts with http://127.0.0.1) and paste it here.",
      );
    }
  });

  const timer = setTimeout(() => {
    const message = `Sign-in timed out: the browser did not finish within ${durationWords(timeoutMs)}. Run \`quillmere login\` to start again.`;
    reject(new Error(message));
  }, timeoutMs);
  timer.unref();

  const cancel = () => {
    const reason: unknown = signal?.reason;
    reject(reason instanceof Error ? reason : new Error("Sign-in was cancelled."));
  };
  if (signal?.aborted) cancel();
  else signal?.addEventListener("abort", cancel, { once: true });

  return promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener("abort", cancel);
    lines?.close();
  });
}

/** Takes no more visitors. The page just written still reaches a browser that keeps its sockets. */
export function letGo(server: Server): void {
  server.close();
  setTimeout(() => server.closeAllConnections(), LET_GO_MS).unref();
}

/** People copy an address with the quotes or brackets around it, or only a part of it. */
function pastedQuery(text: string): URLSearchParams {
  const address = text
    .trim()
    .replace(/^["'<]+/, "")
    .replace(/["'>]+$/, "");
  return new URLSearchParams(address.slice(address.indexOf("?") + 1));
}

function outcomeOf(reading: CallbackReading): CallbackOutcome {
  if (reading.kind === "code") return { kind: "received" };
  if (reading.kind === "error") return { kind: "cancelled", error: reading.error };
  return reading;
}

function refusal(error: string): Error {
  return new Error(
    error === "access_denied"
      ? "Sign-in cancelled in the browser, so nothing was shared. Run `quillmere login` to try again."
      : `Sign-in did not finish (${error}). Run \`quillmere login\` to try again.`,
  );
}

function durationWords(ms: number): string {
  const minutes = ms / 60_000;
  if (minutes >= 1 && Number.isInteger(minutes)) return countOf(minutes, "minute");
  return countOf(Math.max(1, Math.round(ms / 1_000)), "second");
}

function countOf(count: number, unit: string): string {
  return count === 1 ? `1 ${unit}` : `${count} ${unit}s`;
}
