import { apiErrorCode } from "@quillmere/api-client/client-errors.ts";
import {
  credentialsPath,
  readCredentials,
  signedInUser,
} from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { MachineConflict } from "@quillmere/schema/bridge/machine.ts";
import { RunRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import {
  isSkipMode,
  PERMISSION_MODES,
  permissionModeLine,
} from "@quillmere/schema/permission-modes.ts";
import { type Agent, findAgents } from "../agents/agents.ts";
import { noteNewNames } from "../enable/repository-name.ts";
import { failureSentence } from "../failure-sentence.ts";
import { settleLeftRuns } from "../runs/left-runs.ts";
import { isRequestId, runningOrders } from "../runs/run-order.ts";
import { startRun } from "../runs/start-run.ts";
import { approvalOf, readApprovals } from "./approvals.ts";
import { declineRun } from "./decline-run.ts";
import { checkoutOf, machineFacts } from "./machine.ts";
import { machineAt, runPlaces } from "./run-place.ts";
import { changeRuntimeConfig, type RuntimeConfig, readRuntimeConfig } from "./runtime-config.ts";
import { type HeldRun, type RuntimeStatus, writeStatus } from "./status-file.ts";

/** How often agents and repositories are looked at anew. */
const LOOK_MS = 60_000;

export interface RuntimeOptions {
  /** Its `PATH` leads to the agents. */
  env: Environment;
  platform: NodeJS.Platform;
  now(): number;
  log(line: string): void;
}

/** Takes the runs that are sent to this computer. */
export class RuntimeLoop {
  readonly #options: RuntimeOptions;
  /** By workspace: what it was told of this computer last. */
  readonly #registered = new Map<string, string>();
  #places: RunPlace[] = [];
  #placesKey = "";
  #agents: Agent[] = [];
  #lookedAt = 0;
  #lastPollAt: string | undefined;
  #lastError: string | null = null;
  #conflict: MachineConflict | null = null;
  /** What the status file says, and since when. */
  #told = "";
  #toldAt = 0;

  constructor(options: RuntimeOptions) {
    this.#options = options;
  }

  /** One look: tells what is new here, takes what came, and writes the status. */
  async turn(): Promise<void> {
    const { env, platform, now, log } = this.#options;
    const config = readRuntimeConfig(env);
    const awaiting: HeldRun[] = [];
    let lastError: string | null = null;
    try {
      const isDue = now() - this.#lookedAt >= LOOK_MS;
      // Who has no agent yet may be installing one.
      if (isDue || !this.#agents.some(({ ready }) => ready)) {
        this.#agents = await findAgents(env, platform);
      }
      if (isDue) {
        await noteNewNames(env);
        this.#lookedAt = now();
      }
      const places = await this.#currentPlaces();
      await settleLeftRuns(env, now);
      for (const place of places) {
        await this.#register(place, config);
        awaiting.push(...(await this.#take(place, config)));
      }
      this.#lastPollAt = new Date(now()).toISOString();
    } catch (error) {
      lastError = failureSentence(error);
      if (lastError !== this.#lastError) log(`Runs cannot be taken now: ${lastError}`);
    }
    this.#lastError = lastError;
    const started = (await runningOrders(env, platform)).map(({ request }) => request);
    const { runtimeId, name, accepting } = config;
    this.#tell({
      runtimeId,
      name,
      accepting,
      lastError,
      started: started.map(({ sessionId }) => ({ sessionId })),
      awaiting,
      harnesses: detectedHarnesses(this.#agents),
      conflict: this.#conflict,
    });
  }

  /** At rest there is nothing new to write, but for the time of the last turn now and then. */
  #tell(status: Omit<RuntimeStatus, "lastPollAt">): void {
    const { env, now } = this.#options;
    const words = JSON.stringify(status);
    const isRecent = Math.abs(now() - this.#toldAt) < LOOK_MS;
    if (words === this.#told && isRecent) return;
    writeStatus({ ...status, lastPollAt: this.#lastPollAt }, env);
    this.#told = words;
    this.#toldAt = now();
  }

  /** Asked anew when the sign-in or the list of workspaces may be another one. */
  async #currentPlaces(): Promise<RunPlace[]> {
    const { env } = this.#options;
    const account = signedInUser(env) ?? "";
    if (this.#places.length === 0 || this.#placesKey !== account || isLocal(this.#places)) {
      const hasAnswered = this.#lastPollAt !== undefined && this.#lastError === null;
      this.#places = await runPlaces(env, hasAnswered);
      this.#placesKey = account;
    }
    return this.#places;
  }

  async #register(place: RunPlace, config: RuntimeConfig): Promise<void> {
    const { env, platform } = this.#options;
    const facts = machineFacts(config, this.#agents, env, platform);
    const key = `${place.backend} ${place.workspace}`;
    const told = JSON.stringify(facts);
    if (this.#registered.get(key) === told) return;
    const { workspaceId } = place;
    const signedInAs = readCredentials(credentialsPath(env))?.email ?? null;
    try {
      await machineAt(place, env).mutate("runtimes.register", { ...facts, workspaceId });
    } catch (error) {
      if (apiErrorCode(error) !== "NOT_FOUND") throw error;
      this.#conflict = { registeredTo: config.registeredTo ?? null, signedInAs };
      throw new Error("This computer takes runs for another account.", { cause: error });
    }
    this.#conflict = null;
    this.#registered.set(key, told);
    if (place.backend === "hosted" && signedInAs && config.registeredTo !== signedInAs) {
      changeRuntimeConfig(env, (known) => ({ ...known, registeredTo: signedInAs }));
    }
  }

  /** Starts the runs that may start, and answers those that wait for the person. */
  async #take(place: RunPlace, { runtimeId, accepting }: RuntimeConfig): Promise<HeldRun[]> {
    const { env, platform } = this.#options;
    // Without a cursor the answer holds every request that still waits.
    const poll = { runtimeId, accepting, runs: [] };
    const { requests } = await machineAt(place, env).mutate("runtimes.poll", poll);
    if (!accepting) return [];
    const running = await runningOrders(env, platform);
    const held: HeldRun[] = [];
    for (const { payload } of requests) {
      const request = RunRequestedPayload.safeParse(payload).data;
      const isTaken = running.some((order) => order.request.requestId === request?.requestId);
      if (!request || !isRequestId(request.requestId) || isTaken) continue;
      const waiting = await this.#consider(request, place);
      if (waiting) held.push(waiting);
    }
    return held;
  }

  async #consider(request: RunRequestedPayload, place: RunPlace): Promise<HeldRun | undefined> {
    const { env, now } = this.#options;
    const { harness, repository, requestId, sessionId, prompt } = request;
    const checkout = checkoutOf(repository.fullName, env);
    const agent = this.#agents.find(({ id }) => id === harness);
    if (!checkout) {
      const detail = `This computer has no checkout of ${repository.fullName} that it saves.`;
      await declineRun(request, place, { reason: "no_checkout", detail }, env, now());
      return undefined;
    }
    if (!agent?.ready) {
      const detail = agent?.missing ?? `Quillmere does not start ${agent?.label ?? harness} yet.`;
      await declineRun(request, place, { reason: "harness_missing", detail }, env, now());
      return undefined;
    }
    const approvals = readApprovals(env);
    const approval = approvalOf(approvals, repository.fullName, harness);
    const usual = PERMISSION_MODES.get(harness)?.defaultMode ?? "default";
    const mode = request.permissionMode ?? approval?.mode ?? usual;
    const skips = isSkipMode(harness, mode);
    if (approval && (!skips || approvals.runs.includes(requestId))) {
      startRun({ place, request, checkout, mode }, env);
      return undefined;
    }
    const line = permissionModeLine(harness, mode);
    return {
      requestId,
      sessionId,
      repository: repository.fullName,
      harness,
      mode,
      ...(skips && { defaultMode: usual }),
      approved: approval !== undefined,
      skips,
      title: prompt.trim().split("\n")[0]?.slice(0, 120) ?? "",
      modeMeans: `${line.charAt(0).toLowerCase()}${line.slice(1)}`,
      place,
    };
  }
}

function isLocal(places: readonly RunPlace[]): boolean {
  return places.some(({ backend }) => backend === "local");
}

/** As the app lists them. */
export function detectedHarnesses(agents: readonly Agent[]) {
  return agents.map(({ id, label, path, ready, missing, saves, help }) => ({
    id,
    label,
    ready,
    installed: path !== undefined,
    missing: missing ?? null,
    path: path ?? null,
    app: null,
    saves,
    ...(help && { help }),
  }));
}
