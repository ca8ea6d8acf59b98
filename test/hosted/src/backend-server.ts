import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Admission, Backend } from "@quillmere/backend/backend.ts";
import type { MainContext } from "@quillmere/backend/context.ts";
import { type Credentials, createBackendHandler } from "@quillmere/backend/http/handler.ts";
import type { Caller } from "@quillmere/backend/read-context.ts";
import { serveHere } from "@quillmere/backend/test-backend.ts";
import { callerOf, type HostedCaller } from "./callers.ts";
import type { ScriptedCloud } from "./cloud.ts";
import type { Directory, Person, Workspace } from "./directory.ts";
import { CLIENT_ID, type Issuer } from "./issuer.ts";
import { listen } from "./listen.ts";
import { type MembershipsOptions, memberships } from "./memberships.ts";
import type { HostedModels } from "./model/hosted-models.ts";
import type { HostedTrackers } from "./trackers/hosted-trackers.ts";

/** Long questions travel in the address. */
export const MAX_HEADER_BYTES = 65_536;

export interface BackendServerOptions {
  issuerUrl: string;
  issuer: Issuer;
  directory: Directory;
  connectedIn: MembershipsOptions["connectedIn"];
  models: HostedModels;
  trackers: HostedTrackers;
  cloud: ScriptedCloud;
  now: () => number;
  onFault: (error: unknown, path: string) => void;
}

/** The real backend behind the service, with a store for each workspace in a folder of its own. */
export class BackendServer {
  readonly url: string;
  readonly #server: Server;
  readonly #backend: Backend;
  readonly #folder: string;
  readonly #directory: Directory;

  private constructor(
    url: string,
    server: Server,
    backend: Backend,
    { folder, directory }: { folder: string; directory: Directory },
  ) {
    this.url = url;
    this.#server = server;
    this.#backend = backend;
    this.#folder = folder;
    this.#directory = directory;
  }

  static async start(options: BackendServerOptions): Promise<BackendServer> {
    const { issuerUrl, issuer, directory, connectedIn, models, trackers, cloud, now, onFault } =
      options;
    const folder = await mkdtemp(join(tmpdir(), "quillmere-hosted-"));
    const signIn = { issuer: issuerUrl, clientId: CLIENT_ID };
    const signInOrgs = new WeakMap<Caller, string>();
    const backend = new Backend({
      ports: {
        clock: now,
        signIn,
        memberships: memberships({
          directory,
          signInOrgOf: (caller) => signInOrgs.get(caller),
          connectedIn,
        }),
        model: (workspace, source) => models.modelOf(workspace, source),
        modelKeys: models,
        trackers,
        cloudRuns: cloud.runs,
      },
      serve: serveHere,
    });
    const admit = async (credentials: Credentials) => {
      const hosted = callerOf(credentials, issuer, directory);
      const admission = admissionOf(hosted, directory, folder);
      if (hosted.signInOrg) signInOrgs.set(admission.caller, hosted.signInOrg);
      return admission;
    };
    const handler = createBackendHandler(backend, { admit, onFault });
    const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
      handler(request, response).catch((error: unknown) => {
        onFault(error, request.url ?? "");
        response.destroy();
      });
    });
    return new BackendServer(await listen(server, 0), server, backend, { folder, directory });
  }

  /** A workspace, for what the service itself follows and notes in it. */
  async contextIn(workspace: Workspace): Promise<MainContext> {
    const person = this.#directory.person(workspace.members[0]?.userId ?? "");
    if (!person) throw new Error(`Nobody is in ${workspace.name}.`);
    return this.contextOf(person, workspace);
  }

  /** What a person does on the service's own pages. */
  readonly contextOf = (person: Person, workspace: Workspace): Promise<MainContext> => {
    const caller = { person, workspace, signInOrg: undefined };
    return this.#backend.contextFor(admissionOf(caller, this.#directory, this.#folder));
  };

  async stop(): Promise<void> {
    this.#server.close();
    this.#server.closeAllConnections();
    await this.#backend.close();
    await rm(this.#folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

function admissionOf(
  { person, workspace }: HostedCaller,
  directory: Directory,
  folder: string,
): Admission {
  const { orgId, name, tenantId, workspaceId, members, left } = workspace;
  const membership = members.find(({ userId }) => userId === person.userId);
  return {
    file: join(folder, `${orgId}.db`),
    workspace: {
      tenantId,
      workspaceId,
      name,
      side: "hosted",
      members: members.flatMap(({ userId }) => directory.person(userId) ?? []),
      formerMembers: left.flatMap((userId) => directory.person(userId) ?? []),
    },
    caller: {
      principalId: person.principalId,
      name: person.name,
      isAdmin: membership?.role === "admin",
    },
  };
}
