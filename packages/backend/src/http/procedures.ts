import type { Contract, MachineContract } from "@quillmere/schema/procedures/contract.ts";
import { FAULT } from "@quillmere/schema/words.ts";
import { initTRPC, TRPCError } from "@trpc/server";
import { ZodError } from "zod";
import { brokenRule, Refusal } from "../refusal.ts";
import { hasHandler } from "../routers/routers.ts";

const UNREADABLE = "That request could not be read.";
const TOO_LARGE = "That is too large to send at once. Send less.";

/** How the calls of one request reach the backend. */
export interface RequestContext {
  /** `place`: which call of its batch it is, from 0. */
  perform(path: string, input: unknown, place: number): Promise<unknown>;
}

const protocol = initTRPC.context<RequestContext>().create({
  errorFormatter: ({ shape, error }) => ({
    message: sentenceOf(error),
    code: shape.code,
    data: {
      code: error.cause instanceof Refusal ? error.cause.code : shape.data.code,
      httpStatus: shape.data.httpStatus,
      ...(error.cause instanceof Refusal && error.cause.access && { access: error.cause.access }),
    },
  }),
});

/** A contract as the protocol serves it. Procedures without a router do not exist. */
export function protocolRouter(procedures: Contract | MachineContract) {
  const served = Object.entries(procedures).filter(([path]) => hasHandler(path));
  return protocol.router(Object.fromEntries(served.map(([path, { kind }]) => [path, route(kind)])));
}

function route(kind: "query" | "mutation") {
  const procedure = protocol.procedure.input((input: unknown) => input);
  const resolve = async ({ ctx, path, input, batchIndex = 0 }: ResolverOptions) => {
    try {
      return await ctx.perform(path, input, batchIndex);
    } catch (error) {
      throw protocolError(error);
    }
  };
  return kind === "query" ? procedure.query(resolve) : procedure.mutation(resolve);
}

interface ResolverOptions {
  ctx: RequestContext;
  path: string;
  input: unknown;
  batchIndex?: number;
}

/** Our refusals in the protocol's own errors; anything unexpected is a fault of ours. */
export function protocolError(cause: unknown): TRPCError {
  if (cause instanceof Refusal) {
    const code = cause.code === "DISK_FULL" ? "INTERNAL_SERVER_ERROR" : cause.code;
    return new TRPCError({ code, message: cause.message, cause });
  }
  if (cause instanceof ZodError) return new TRPCError({ code: "BAD_REQUEST", cause });
  return new TRPCError({ code: "INTERNAL_SERVER_ERROR", message: FAULT, cause });
}

/** What the person reads. The protocol's own words are for programs. */
export function sentenceOf({ code, cause, message }: TRPCError): string {
  if (cause instanceof Refusal) return message;
  if (cause instanceof ZodError) return brokenRule(cause) ?? UNREADABLE;
  switch (code) {
    case "INTERNAL_SERVER_ERROR":
      return FAULT;
    case "PAYLOAD_TOO_LARGE":
      return TOO_LARGE;
    case "NOT_FOUND":
      // A window knows by these words that a backend is too old for it.
      return message;
    default:
      return UNREADABLE;
  }
}
