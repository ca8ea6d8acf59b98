import type { IncomingMessage, ServerResponse } from "node:http";
import { type TurnEvent, TurnRequest } from "@quillmere/schema/assistant.ts";
import { getHTTPStatusCodeFromError } from "@trpc/server/http";
import type { Admission, Backend } from "../backend.ts";
import { ModelRefusal } from "../model/model-refusal.ts";
import { Refusal } from "../refusal.ts";
import { Turn } from "../wendrel/turn.ts";
import { protocolError, sentenceOf } from "./procedures.ts";

const PATH = "/wendrel/turn";
/** A question has at most 4,000 characters. */
const BODY_LIMIT = 64 * 1024;

interface TurnOptions {
  admit(): Promise<Admission>;
  onFault(error: unknown, path: string): void;
}

/**
 * Answers a question to the assistant, one frame a line. Until the first line a refusal has a status
 * of its own; afterwards it is a frame. Whoever goes away stops the answer.
 */
export async function serveTurn(
  backend: Backend,
  request: IncomingMessage,
  response: ServerResponse,
  { admit, onFault }: TurnOptions,
): Promise<void> {
  const gone = new AbortController();
  response.once("close", () => gone.abort());
  let turn: Turn;
  try {
    const admission = await admit();
    if (request.method !== "POST") throw new Refusal("BAD_REQUEST", "Send a question.");
    const question = TurnRequest.parse(await bodyOf(request));
    turn = await Turn.begin(backend, admission, question);
  } catch (cause) {
    const error = protocolError(cause);
    if (error.code === "INTERNAL_SERVER_ERROR") onFault(cause, PATH);
    response.writeHead(getHTTPStatusCodeFromError(error), { "content-type": "application/json" });
    response.end(JSON.stringify({ error: sentenceOf(error) }));
    return;
  }
  response.writeHead(200, {
    "content-type": "application/x-ndjson",
    "cache-control": "no-store",
  });
  const tell = (event: TurnEvent) => {
    if (!response.destroyed) response.write(`${JSON.stringify(event)}\n`);
  };
  await backend.carryOut(async (closing) => {
    try {
      await turn.answer(tell, AbortSignal.any([gone.signal, closing]));
    } catch (error) {
      const isKnown = error instanceof Refusal || error instanceof ModelRefusal;
      if (!isKnown) onFault(error, PATH);
      tell({ type: "error", message: isKnown ? error.message : sentenceOf(protocolError(error)) });
    }
  });
  response.end();
}

/** Nothing for a body that is no JSON, or too long for a question. */
async function bodyOf(request: IncomingMessage): Promise<unknown> {
  let text = "";
  for await (const part of request.setEncoding("utf8")) {
    text += part;
    if (text.length > BODY_LIMIT) return undefined;
  }
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
