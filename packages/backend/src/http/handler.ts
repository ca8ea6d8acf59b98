import type { IncomingMessage, ServerResponse } from "node:http";
import { contract, machineContract } from "@quillmere/schema/procedures/contract.ts";
import type { Admission, Backend } from "../backend.ts";
import { isOpen } from "../routers/routers.ts";
import { protocolError, protocolRouter, type RequestContext } from "./procedures.ts";
import { streamDoc, streamLive } from "./streams.ts";
import { serveTurn } from "./turn.ts";

const BODY_LIMIT = 16 * 1024 * 1024;
const MAX_BATCH = 4;

export interface HandlerOptions {
  /**
   * Who sends the request, and the store of the workspace that it names. Throws a `Refusal`:
   * UNAUTHORIZED for a bearer that does not work, FORBIDDEN for a workspace the person is not in.
   */
  admit(credentials: Credentials): Promise<Admission>;
  /** A fault of ours, for the log only. */
  onFault(error: unknown, path: string): void;
}

export interface Credentials {
  bearer?: string;
  /** "org_…"; absent for the person's own. */
  workspace?: string;
  /** Only the person's teams and computers are asked about, which need no workspace. */
  isAboutTeams?: boolean;
}

const ABOUT_TEAMS: ReadonlySet<string> = new Set([
  "devices.register",
  "devices.revoke",
  "localTeams.accept",
  "localTeams.create",
  "localTeams.invited",
  "principals.workspaces",
]);

export type BackendHandler = (request: IncomingMessage, response: ServerResponse) => Promise<void>;

/**
 * Serves the procedures and streams on any HTTP server or socket. Servers need a `maxHeaderSize`
 * of 64 KiB, since the inputs of queries travel in the address.
 */
export function createBackendHandler(backend: Backend, options: HandlerOptions): BackendHandler {
  const served = [
    { prefix: "/trpc/", router: protocolRouter(contract) },
    { prefix: "/machine/trpc/", router: protocolRouter(machineContract) },
  ];
  return async (req, res) => {
    const url = URL.parse(req.url ?? "/", "http://backend");
    if (url?.pathname === "/realtime/stream") return streamLive(backend, url, res);
    if (url?.pathname === "/realtime/doc-stream") return streamDoc(backend, url, res);
    if (url?.pathname === "/wendrel/turn") {
      const admit = () => options.admit(credentialsOf(req.headers));
      return serveTurn(backend, req, res, { admit, onFault: options.onFault });
    }
    const group = served.find(({ prefix }) => url?.pathname.startsWith(prefix));
    if (!url || !group) {
      res.writeHead(404).end();
      return;
    }
    // Its first load takes a while, in which the first caller's store is opened.
    const { nodeHTTPRequestHandler } = await import("@trpc/server/adapters/node-http");
    await nodeHTTPRequestHandler({
      req,
      res,
      router: group.router,
      path: url.pathname.slice(group.prefix.length),
      createContext: ({ info }) => requestContext(backend, options, req, info.calls),
      onError: ({ error, path = "" }) => {
        if (error.code === "INTERNAL_SERVER_ERROR") options.onFault(error.cause ?? error, path);
      },
      maxBodySize: BODY_LIMIT,
      maxBatchSize: MAX_BATCH,
      allowMethodOverride: true,
    });
  };
}

async function requestContext(
  backend: Backend,
  options: HandlerOptions,
  { headers }: IncomingMessage,
  calls: readonly { path: string }[],
): Promise<RequestContext> {
  const isAboutTeams = calls.every(({ path }) => ABOUT_TEAMS.has(path));
  const admission = calls.every(({ path }) => isOpen(path))
    ? undefined
    : await options.admit({ ...credentialsOf(headers), isAboutTeams }).catch((error: unknown) => {
        throw protocolError(error);
      });
  const request = headerText(headers["x-quillmere-request"])?.slice(0, 200);
  return {
    perform: (path, input, place) =>
      backend.perform(path, input, admission, request && `${request}:${place}`),
  };
}

function credentialsOf(headers: IncomingMessage["headers"]): Credentials {
  return {
    bearer: /^Bearer (.+)$/i.exec(headers.authorization ?? "")?.[1]?.trim(),
    workspace: headerText(headers["x-quillmere-workspace"]),
  };
}

function headerText(header: string | string[] | undefined): string | undefined {
  return (Array.isArray(header) ? header[0] : header) || undefined;
}
