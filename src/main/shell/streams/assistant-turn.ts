import type { IncomingMessage } from "node:http";
import { WORKSPACE_HEADER } from "@quillmere/api-client/authed-fetch.ts";
import { readAnswerText } from "@quillmere/auth-client/answer-text.ts";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import { z } from "zod";
import { lineSplitter } from "./splitters.ts";
import {
  ask,
  type FinalFrame,
  isOk,
  readInto,
  refused,
  type StreamOptions,
} from "./stream-request.ts";
import type { StreamTarget } from "./stream-target.ts";

const Text = z.string().optional().catch(undefined);
const Refusal = z.object({ error: Text, message: Text });

/** A turn of the assistant: one POST, answered with one JSON value in each line. */
export async function streamTurn(options: StreamOptions): Promise<FinalFrame> {
  const first = await answerWith(options, { forceRefresh: false });
  const isStale = options.target.kind === "hosted" && first?.statusCode === 401;
  if (isStale) first.destroy();
  const answer = isStale ? await answerWith(options, { forceRefresh: true }) : first;
  if (!answer) return refused({ statusCode: 401 }, "Sign in to use this workspace.");
  if (!isOk(answer)) return refused(answer, await refusalSentence(answer));
  const splitter = lineSplitter((line) => {
    const value = parseJson(line);
    if (value !== undefined) options.onData(value);
  });
  return readInto(splitter, answer, options);
}

/** Nothing when there is no token to send. */
async function answerWith(
  options: StreamOptions,
  { forceRefresh }: { forceRefresh: boolean },
): Promise<IncomingMessage | undefined> {
  const { target, path, body, clientHeader } = options;
  const token = await tokenOf(target, forceRefresh);
  if (!token) return undefined;
  const payload = JSON.stringify(body ?? {});
  return ask(options, {
    method: "POST",
    path,
    headers: {
      "content-type": "application/json",
      accept: "application/x-ndjson",
      "content-length": String(Buffer.byteLength(payload)),
      authorization: `Bearer ${token}`,
      "x-quillmere-client": clientHeader,
      ...(target.workspace !== null && { [WORKSPACE_HEADER]: target.workspace }),
    },
    payload,
  });
}

async function tokenOf(target: StreamTarget, forceRefresh: boolean): Promise<string | null> {
  if (target.kind === "local") return target.token;
  return target.token(forceRefresh).catch(() => null);
}

/** The backend's own words, or nothing when the answer broke off. */
async function refusalSentence(answer: IncomingMessage): Promise<string | undefined> {
  let body: string;
  try {
    body = await readAnswerText({ body: answer });
  } catch {
    return undefined;
  }
  const refusal = Refusal.safeParse(parseJson(body)).data;
  return refusal?.error ?? refusal?.message ?? "That did not work. Try again.";
}
