import { randomUUID } from "node:crypto";
import { AnswerTooLargeError, readAnswerText } from "@quillmere/auth-client/answer-text.ts";
import { isNoAnswer } from "@quillmere/auth-client/no-answer.ts";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import type {
  CallArguments,
  Contract,
  PathAnswer,
  PathInput,
  PathOf,
  UnbatchedPath,
} from "@quillmere/schema/procedures/contract.ts";
import {
  createTRPCUntypedClient,
  httpBatchLink,
  type Operation,
  splitLink,
  TRPCClientError,
} from "@trpc/client";
import { createTRPCRecursiveProxy } from "@trpc/server";
import { z } from "zod";
import { inForm } from "./answer-forms.ts";
import { REQUEST_ID_HEADER } from "./ask-daemon.ts";
import { ProcedureCallError } from "./client-errors.ts";
import { LOCAL_API_URL } from "./local-paths.ts";
import type {
  MutateOptions,
  ProcedureCalls,
  ProcedureRouter,
  QueryOptions,
} from "./procedure-calls.ts";
import { ProcedureErrorData } from "./procedure-error-data.ts";
import type { Fetch, PlainAnswer, Send } from "./socket-fetch.ts";

/**
 * What the contract says never to batch: without one of these this does not compile. The contract
 * itself stays out of clients, since its schemas would add 50 ms to every start of the tool.
 */
const UNBATCHED: Readonly<Record<UnbatchedPath<Contract>, true>> = {
  "attention.queue": true,
  "docs.knowledgeStatus": true,
  "memory.recall": true,
  "memory.review": true,
  "memory.settings": true,
  "people.list": true,
};

/** The paths of a batch stand in its address, which the server refuses when it grows long. */
const MAX_BATCH = 4;
/** A query with a longer input, encoded, travels as a POST: addresses are limited. */
const MAX_QUERY_INPUT = 2_000;

const LOCAL_SILENCE = "Quillmere Local is restarting. Try again in a moment.";
const HOSTED_SILENCE = "Could not reach Quillmere. Check your connection and try again.";

/** Calls by dotted path, collected with those of the same moment into few requests. */
export function procedureCalls<C>(baseUrl: string, send: Send<PlainAnswer>): ProcedureCalls<C> {
  const isLocal = baseUrl.startsWith(LOCAL_API_URL);
  const silence = isLocal ? LOCAL_SILENCE : HOSTED_SILENCE;
  // This computer's own daemon may answer with hundreds of long events.
  const read = isLocal ? (response: PlainAnswer) => response.text() : readAnswerText;
  const link = { url: `${baseUrl}/trpc`, fetch: withReadableAnswer(send, read) };
  // Who goes alone is a batch of one: the link without batches loads the library behind `fetch`, 4 MB.
  const inBatches = (maxItems: number, methodOverride?: "POST") =>
    httpBatchLink({
      ...link,
      maxItems,
      methodOverride,
      headers: ({ opList }) => requestIdHeader(opList[0]),
    });
  const protocol = createTRPCUntypedClient({
    links: [
      splitLink({
        condition: goesAlone,
        true: splitLink({
          condition: isLongQuery,
          true: inBatches(1, "POST"),
          false: inBatches(1),
        }),
        false: inBatches(MAX_BATCH),
      }),
    ],
  });

  // The contract types the answers; the backend, which has the same contract, checks the inputs.
  function query<Path extends PathOf<C, "query">>(
    path: Path,
    ...rest: CallArguments<PathInput<C, Path>, QueryOptions>
  ): Promise<PathAnswer<C, Path>>;
  function query(path: string, input?: unknown, options?: QueryOptions): Promise<unknown>;
  function query(path: string, input?: unknown, { signal }: QueryOptions = {}): Promise<unknown> {
    return protocol
      .query(path, input, { signal })
      .then((answer) => inForm(path, answer), failCall(silence));
  }

  function mutate<Path extends PathOf<C, "mutation">>(
    path: Path,
    ...rest: CallArguments<PathInput<C, Path>, MutateOptions>
  ): Promise<PathAnswer<C, Path>>;
  function mutate(path: string, input?: unknown, options?: MutateOptions): Promise<unknown>;
  function mutate(
    path: string,
    input?: unknown,
    { signal, requestId }: MutateOptions = {},
  ): Promise<unknown> {
    const context = { requestId };
    return protocol
      .mutation(path, input, { signal, context })
      .then((answer) => inForm(path, answer), failCall(silence));
  }

  return { query, mutate };
}

/** The same calls as `router.devices.register.mutate(input)`. */
export function procedureRouter<C>(calls: ProcedureCalls<C>): ProcedureRouter<C> {
  return createTRPCRecursiveProxy<ProcedureRouter<C>>(({ path, args }) => {
    const procedure: string = path.slice(0, -1).join(".");
    return path.at(-1) === "query"
      ? calls.query(procedure, args[0])
      : calls.mutate(procedure, args[0]);
  });
}

function goesAlone(operation: Operation): boolean {
  return (
    Object.hasOwn(UNBATCHED, operation.path) ||
    operation.context.requestId !== undefined ||
    isLongQuery(operation)
  );
}

function isLongQuery({ type, input }: Operation): boolean {
  if (type !== "query" || input === undefined) return false;
  return encodeURIComponent(JSON.stringify(input)).length > MAX_QUERY_INPUT;
}

/** Asked once for each request, before its first attempt. */
function requestIdHeader({ type, context }: Operation): Record<string, string> {
  if (type !== "mutation") return {};
  return { [REQUEST_ID_HEADER]: String(context.requestId ?? randomUUID()) };
}

/** One call's answer, as far as it shows that our backend wrote it. */
const Answer = z.union([
  z.object({ result: z.looseObject({}) }),
  z.object({ error: z.object({ code: z.number() }) }),
]);
const Answers = z.union([Answer, z.array(Answer).min(1)]);

/** A proxy, a hotel's login page or a crashed server may answer instead: say so in words. */
function withReadableAnswer(
  send: Send<PlainAnswer>,
  read: (response: PlainAnswer) => Promise<string>,
) {
  return async (...[url, { method, headers = {}, body, signal } = {}]: Parameters<Fetch>) => {
    const response = await send(String(url), {
      method,
      // The protocol gives a plain object, and JSON.
      headers: Object.fromEntries(Object.entries(headers)),
      body: typeof body === "string" ? body : undefined,
      signal,
    });
    const json = async (): Promise<unknown> => {
      const answer = parseJson(await read(response).catch(failReading));
      if (Answers.safeParse(answer).success) return answer;
      const { status } = response;
      const message = `Quillmere could not read the answer of its service (status ${status}). Try again in a moment.`;
      const data = isAboutRequest(status) ? { httpStatus: status } : undefined;
      throw new ProcedureCallError(message, { data });
    };
    return { ok: response.ok, json };
  };
}

/** A service that answers without end has a fault of its own: the same request meets it again. */
function failReading(cause: unknown): never {
  if (!(cause instanceof AnswerTooLargeError)) throw cause;
  throw new ProcedureCallError(cause.message, { data: { httpStatus: 500 }, cause });
}

/**
 * Whether a status is about this request, whoever gave it: a bad bearer, too long, or a crash. With
 * any other the backend was not reached, and a queued write must not count as refused.
 */
function isAboutRequest(status: number): boolean {
  return status === 401 || status === 413 || status === 414 || status >= 500;
}

/** `silence` takes the place of what the system says when nothing answered. */
const failCall =
  (silence: string) =>
  (error: unknown): never => {
    if (!(error instanceof TRPCClientError)) throw error;
    const { cause } = error;
    if (cause instanceof ProcedureCallError) throw cause;
    const data = ProcedureErrorData.safeParse(error.data).data;
    throw new ProcedureCallError(isNoAnswer(cause) ? silence : error.message, { data, cause });
  };
