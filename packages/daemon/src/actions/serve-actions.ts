import type { IncomingMessage, ServerResponse } from "node:http";
import type { DaemonAnswer } from "@quillmere/api-client/daemon-actions.ts";
import { Refusal } from "@quillmere/backend/refusal.ts";
import { z } from "zod";
import { ActionError, type Actions } from "./action.ts";

const BODY_LIMIT = 1024 * 1024;

export interface ServeActionsOptions {
  /** By family: the second word of the path. */
  families: Readonly<Record<string, Actions>>;
  /** Throws a `Refusal` for a bearer that is not this computer's. */
  check(bearer: string | undefined): void;
  onFault(error: unknown, where: string): void;
}

/** Answers `POST /local/<family>/<action>`. */
export async function serveAction(
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
  options: ServeActionsOptions,
): Promise<void> {
  const { status, answer } = await answerTo(request, path, options);
  response.writeHead(status, { "content-type": "application/json" });
  response.end(JSON.stringify(answer));
}

async function answerTo(
  request: IncomingMessage,
  path: string,
  { families, check, onFault }: ServeActionsOptions,
): Promise<{ status: number; answer: DaemonAnswer<unknown> }> {
  try {
    check(/^Bearer (.+)$/i.exec(request.headers.authorization ?? "")?.[1]?.trim());
    const [family = "", name = ""] = path.split("/").slice(2).map(decodeURIComponent);
    const actions = Object.hasOwn(families, family) ? families[family] : undefined;
    const action = actions && Object.hasOwn(actions, name) ? actions[name] : undefined;
    if (!action || request.method !== "POST") {
      throw new ActionError("unknown", "This Quillmere daemon does not know that.", 404);
    }
    const body = await readBody(request);
    const workspace = request.headersDistinct["x-quillmere-workspace"]?.[0] || undefined;
    return { status: 200, answer: { result: (await action({ body, workspace })) ?? null } };
  } catch (error) {
    if (error instanceof ActionError) return refusal(error.status, error.code, error.message);
    if (error instanceof z.ZodError) {
      return refusal(400, "bad_request", "That request could not be read.");
    }
    if (error instanceof Refusal) {
      const status = error.code === "UNAUTHORIZED" ? 401 : 400;
      return refusal(status, error.code.toLowerCase(), error.message);
    }
    onFault(error, path);
    return refusal(500, "internal", "Quillmere could not do that. Try again in a moment.");
  }
}

function refusal(status: number, code: string, message: string) {
  return { status, answer: { error: { code, message } } };
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += piece.length;
    if (size > BODY_LIMIT) {
      throw new ActionError("too_large", "That request is too large.", 413);
    }
    pieces.push(piece);
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString() || "{}");
  } catch (cause) {
    throw new ActionError("bad_request", "That request could not be read.", 400, { cause });
  }
}
