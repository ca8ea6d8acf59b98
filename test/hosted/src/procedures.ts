import { Refusal } from "@quillmere/backend/refusal.ts";
import { contract, machineContract } from "@quillmere/schema/procedures/contract.ts";
import { initTRPC, TRPCError } from "@trpc/server";
import { fetchRequestHandler } from "@trpc/server/adapters/fetch";
import { callerOf, type HostedCaller } from "./callers.ts";
import type { Directory } from "./directory.ts";
import { hostedProcedures } from "./hosted-procedures.ts";
import { CLIENT_ID, type Issuer } from "./issuer.ts";

interface Service {
  url: string;
  issuer: Issuer;
  directory: Directory;
}

interface CallContext extends Service {
  request: Request;
}

const t = initTRPC.context<CallContext>().create({
  errorFormatter: ({ shape, error }) => {
    const { code, httpStatus } = shape.data;
    const access = error.cause instanceof Refusal ? error.cause.access : undefined;
    return { ...shape, data: { code, httpStatus, access } };
  },
});

const asMember = t.procedure.use(async ({ ctx, next }) => {
  const hosted = hostedProcedures(ctx.directory);
  const result = await next({ ctx: { hosted, caller: memberOf(ctx) } });
  if (!result.ok && result.error.cause instanceof Refusal) throw refused(result.error.cause);
  return result;
});

const router = t.router({
  auth: {
    cliConfig: t.procedure.query(({ ctx }) => ({ issuer: ctx.url, clientId: CLIENT_ID })),
  },
  health: { ping: t.procedure.query(() => null) },
  terminal: {
    me: asMember.query(({ ctx: { caller } }) => ({
      id: caller.person.userId,
      name: caller.person.name,
    })),
  },
  principals: {
    workspaces: asMember
      .input(contract["principals.workspaces"].input)
      .query(({ ctx, input }) => ctx.hosted["principals.workspaces"](input, ctx.caller)),
  },
  workspace: {
    members: asMember.query(({ ctx }) => ctx.hosted["workspace.members"](undefined, ctx.caller)),
    invite: asMember
      .input(contract["workspace.invite"].input)
      .mutation(({ ctx, input }) => ctx.hosted["workspace.invite"](input, ctx.caller)),
    rename: asMember
      .input(contract["workspace.rename"].input)
      .mutation(({ ctx, input }) => ctx.hosted["workspace.rename"](input, ctx.caller)),
  },
  localTeams: {
    create: asMember
      .input(machineContract["localTeams.create"].input)
      .mutation(({ ctx, input }) => ctx.hosted["localTeams.create"](input, ctx.caller)),
  },
});

/** Answers the requests below `/trpc` and `/machine/trpc`. */
export async function answerProcedures(
  request: Request,
  { url, issuer, directory }: Service,
): Promise<Response | undefined> {
  const endpoint = /^(\/machine)?\/trpc(?=\/)/.exec(new URL(request.url).pathname)?.[0];
  if (!endpoint) return undefined;
  return fetchRequestHandler({
    endpoint,
    req: request,
    router,
    createContext: () => ({ request, url, issuer, directory }),
    allowMethodOverride: true,
    maxBatchSize: 4,
  });
}

function memberOf({ request, issuer, directory }: CallContext): HostedCaller {
  try {
    return callerOf(request, issuer, directory);
  } catch (error) {
    throw error instanceof Refusal ? refused(error) : error;
  }
}

function refused(cause: Refusal): TRPCError {
  return new TRPCError({ code: cause.code, message: cause.message, cause });
}
