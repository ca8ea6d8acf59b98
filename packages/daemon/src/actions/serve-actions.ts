import type { IncomingMessage, ServerResponse } from "node:http";
import { ActionError, type ActionRequest } from "./action.ts";
import { type ActionAnswer, failureAnswer } from "./answer-action.ts";

const BODY_LIMIT = 1024 * 1024;

export interface ServeActionsOptions {
  /** Whether a request shows this computer's bearer. */
  isOurs(bearer: string | undefined): boolean;
  answer(name: readonly [string, string], request: ActionRequest): Promise<ActionAnswer>;
  onFault(error: unknown, where: string): void;
}

/** Answers `POST /local/<family>/<action>`. */
export async function serveAction(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  options: ServeActionsOptions,
): Promise<void> {
  const { status, answer } = await answerTo(request, path, options).catch((error: unknown) =>
    failureAnswer(error, (fault) => {
      // A caller who left before the end of their request is no fault of ours.
      if (!request.readableAborted) options.onFault(fault, path);
    }),
  );
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(answer));
}

async function answerTo(
  request: IncomingMessage,
  path: string,
  { isOurs, answer }: ServeActionsOptions,
): Promise<ActionAnswer> {
  if (!isOurs(/^Bearer (.+)$/i.exec(request.headers.authorization ?? "")?.[1]?.trim())) {
    throw new ActionError("unauthorized", "This request does not come from this person.", 401);
  }
  const [, , family = "", name = "", ...more] = path.split("/").map(decodeURIComponent);
  if (request.method !== "POST" || more.length > 0) {
    throw new ActionError("unknown", "This Quillmere daemon does not know that.", 404);
  }
  const body = await readBody(request);
  const workspace = request.headersDistinct["x-quillmere-workspace"]?.[0] || undefined;
  return answer([family, name], { body, workspace });
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > BODY_LIMIT) throw new ActionError("too_large", "That request is too large.", 413);
    pieces.push(piece);
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString() || "{}");
  } catch (cause) {
    throw new ActionError("bad_request", "That request could not be read.", 400, { cause });
  }
}
