import { mkdirSync, rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { localPaths } from "@quillmere/api-client/local-paths.ts";
import { countFailure } from "@quillmere/api-client/usage/counts.ts";
import { Backend, type BackendOptions } from "@quillmere/backend/backend.ts";
import { createBackendHandler } from "@quillmere/backend/http/handler.ts";
import { startThread } from "@quillmere/backend/store/store-thread.ts";
import { HandedPost, HookPost } from "@quillmere/capture/hook-post.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import type { ActionRequest } from "./actions/action.ts";
import { type ActionAnswer, answerAction } from "./actions/answer-action.ts";
import { Doorkeeper } from "./doorkeeper.ts";
import type { DaemonLock } from "./lock.ts";
import { DaemonLog } from "./log.ts";
import { modelKeysPort, modelPort } from "./model/model-ports.ts";
import { repositoryBlob } from "./repository-blob.ts";
import { type RunningCopy, runningCopyPath, writeRunningCopy } from "./running-copy.ts";
import { SocketServer } from "./socket-server.ts";
import { type TakeLockOptions, takeLock } from "./take-lock.ts";
import { moveRandomPrincipals } from "./team/principals.ts";
import { threadEntry } from "./threads/entries.ts";
import { ServiceThread } from "./threads/service-thread.ts";
import { WaitingNote } from "./waiting-note.ts";

/** How often it looks whether it can still be found. */
const LOOK_MS = 5_000;
/** Others doubt a heartbeat that is twice as old. */
const HEARTBEAT_MS = 15_000;
/** After these calls an agent may have something to hear. */
const GIVES_WORDS = /\.(postMessage|attachDoc)\b/;
/** Agents leave while a message waits for them. */
const MESSAGES_MS = 60_000;
/** Looks without any client, a minute in all. Who works with it asks more often, as the app and runs do. */
const UNUSED_LOOKS = 12;
/** What stores get to finish their writes. */
const FAREWELL_MS = 5_000;

/** A newer build lies in the program's place, or nothing does. */
export type ProgramFate = "in place" | "replaced" | "removed";

export interface DaemonOptions extends TakeLockOptions {
  version: string;
  /** Tells when this program's files are gone: it ends, since what is not loaded yet is missing. */
  programFate?: () => ProgramFate;
  /** Tells whether it has work of its own. Else it ends once nobody uses it any more. */
  isWanted?: () => boolean;
  /** Where the thread of its jobs begins, if not beside this program. */
  jobsEntry?: URL;
  /** Serves its stores otherwise than from threads of their own. */
  serve?: BackendOptions["serve"];
}

/**
 * This computer's daemon: it alone opens the stores, and serves them to the app and the tool over a
 * socket. It also captures the sessions of all enabled repositories.
 */
export class Daemon {
  readonly #env: Environment;
  readonly #now: () => number;
  readonly #programFate: () => ProgramFate;
  readonly #isWanted: () => boolean;
  readonly #jobsEntry: URL;
  readonly #lock: DaemonLock;
  readonly #log: DaemonLog;
  readonly #copy: Omit<RunningCopy, "heartbeatAt">;
  readonly #backend: Backend;
  readonly #doorkeeper: Doorkeeper;
  readonly #server: SocketServer;
  readonly #waitingNote: WaitingNote;
  /** By workspace: what teammates' computers told last. */
  readonly #teammates = new Map<string, AttentionPresence[]>();
  readonly #ended = Promise.withResolvers<void>();
  /** It starts once the socket answers. */
  #jobs: ServiceThread | undefined;
  #look: NodeJS.Timeout | undefined;
  #beatAt = 0;
  /** Somebody asked something since the last heartbeat. */
  #wasAsked = false;
  /** Looks since a client or a teammate was there. */
  #unusedLooks = 0;
  #messageLook: NodeJS.Timeout | undefined;
  #stopping: Promise<void> | undefined;

  private constructor(
    lock: DaemonLock,
    {
      env,
      version,
      now = Date.now,
      programFate = () => "in place",
      isWanted = () => true,
      jobsEntry = threadEntry("jobs"),
      serve = (data) => startThread(threadEntry("store"), data),
    }: DaemonOptions,
  ) {
    this.#env = env;
    this.#now = now;
    this.#programFate = programFate;
    this.#isWanted = isWanted;
    this.#jobsEntry = jobsEntry;
    this.#lock = lock;
    this.#log = new DaemonLog(localPaths(env).log, now);
    const onFault = this.#log.fault;
    const startedAt = new Date(now()).toISOString();
    this.#copy = { v: 1, pid: process.pid, version, startedAt };
    const model = modelPort(this.#askJobs);
    this.#backend = new Backend({
      ports: {
        clock: now,
        readBlob: (root, objectId) => repositoryBlob(root, objectId, env),
        model: () => model,
        modelKeys: modelKeysPort(this.#askJobs),
        teammates: ({ workspaceId }) => this.#teammates.get(workspaceId) ?? [],
      },
      serve,
    });
    this.#doorkeeper = new Doorkeeper(env, () =>
      this.#askJobs("action", ["team", "refresh"], { body: {} }),
    );
    const handler = createBackendHandler(this.#backend, {
      admit: (credentials) => this.#doorkeeper.admit(credentials),
      onFault,
    });
    this.#waitingNote = new WaitingNote({
      env,
      backend: this.#backend,
      admissions: () => this.#doorkeeper.admissions(),
    });
    this.#server = new SocketServer({
      socket: localPaths(env).socket,
      procedures: async (request, response) => {
        this.#wasAsked = true;
        await handler(request, response);
        if (GIVES_WORDS.test(request.url ?? "")) this.#lookForMessages();
      },
      actions: {
        isOurs: (bearer) => this.#doorkeeper.isOurs(bearer),
        answer: (name, request) => this.#answerAction(name, request),
        onFault,
      },
      onFault,
    });
  }

  /** Answers nothing when another copy works here already. */
  static async start(options: DaemonOptions): Promise<Daemon | undefined> {
    const lock = await takeLock(options);
    if (!lock) return undefined;
    const daemon = new Daemon(lock, options);
    try {
      await daemon.#start();
    } catch (error) {
      await daemon.stop();
      throw error;
    }
    return daemon;
  }

  /** Settles when it has stopped, whoever asked for that. */
  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  /** Finishes what it has taken on. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => this.#ended.resolve());
    return this.#stopping;
  }

  async #start(): Promise<void> {
    // Nobody reads what a detached process prints while it dies.
    process.on("uncaughtExceptionMonitor", this.#log.fault);
    this.#beat();
    await this.#server.listen();
    this.#jobs = this.#startJobs();
    this.#giveTeamsOwnIds();
    this.#openStores();
    this.#look = setInterval(() => this.#lookAfterItself(), LOOK_MS);
    this.#messageLook = setInterval(() => this.#lookForMessages(), MESSAGES_MS);
    this.#lookForMessages();
    this.#server.open();
    this.#log.line(`Quillmere Local ${this.#copy.version} started.`);
  }

  readonly #askJobs = <Answer>(name: string, ...given: unknown[]): Promise<Answer> => {
    if (!this.#jobs) throw new Error("The daemon has not started yet.");
    return this.#jobs.call(name, ...given);
  };

  #startJobs(): ServiceThread {
    return new ServiceThread({
      name: "Jobs",
      entry: this.#jobsEntry,
      env: this.#env,
      log: this.#log.line,
      perform: async (orgId, path, input, guest) => {
        if (guest) this.#unusedLooks = 0;
        const admission = await this.#doorkeeper.enter(orgId, guest);
        const answer = await this.#backend.performBytes(path, input, admission);
        if (GIVES_WORDS.test(path)) this.#lookForMessages();
        return answer;
      },
      onPresence: (workspaceId, told) => void this.#teammates.set(workspaceId, told),
    });
  }

  /** To be called before the stores of teams are opened. */
  #giveTeamsOwnIds(): void {
    try {
      moveRandomPrincipals(this.#env);
    } catch (error) {
      this.#log.fault(error, "people of Local teams");
    }
  }

  /** The first question then finds them open. One that cannot be opened says so when it is asked. */
  #openStores(): void {
    mkdirSync(localPaths(this.#env).store, { recursive: true, mode: 0o700 });
    this.#backend.start((error) => this.#log.fault(error, "sweep"));
    for (const admission of this.#doorkeeper.admissions()) {
      this.#backend.contextFor(admission).catch((error) => {
        countFailure("storeDied", { env: this.#env });
        this.#log.fault(error, `opening ${admission.file}`);
      });
    }
  }

  async #answerAction(
    name: readonly [string, string],
    request: ActionRequest,
  ): Promise<ActionAnswer> {
    const [family] = name;
    if (family === "team" || family === "integrations") {
      return this.#askJobs("action", name, request);
    }
    const families = {
      capture: {
        hook: ({ body }: ActionRequest) => this.#askJobs("hook", HookPost.parse(body)),
        handed: async ({ body }: ActionRequest) => {
          await this.#askJobs("handed", HandedPost.parse(body));
          this.#lookForMessages();
        },
      },
      daemon: {
        // The answer goes out first.
        stop: () => void setImmediate(() => void this.stop()),
      },
    };
    return answerAction(families, name, request, this.#log.fault);
  }

  #lookForMessages(): void {
    this.#waitingNote.look().catch((error) => this.#log.fault(error, "waiting messages"));
  }

  /** Without its folder or its socket nobody finds it: the next start then makes both anew. */
  #lookAfterItself(): void {
    const fate = this.#programFate();
    if (fate !== "in place") {
      const reason =
        fate === "replaced" ? "a newer build took its place" : "its program was removed";
      this.#log.line(`Quillmere Local ends: ${reason}.`);
      void this.stop();
    } else if (this.#isLeftAlone()) {
      this.#log.line("Quillmere Local ends: it saves nothing, and nobody uses it.");
      void this.stop();
    } else if (this.#lock.isInPlace() && this.#server.isInPlace()) {
      // At rest nothing is written. Whoever doubts a silent daemon asks it first.
      if (!this.#wasAsked || this.#now() < this.#beatAt + HEARTBEAT_MS) return;
      this.#beat();
      this.#wasAsked = false;
    } else {
      this.#log.line("Quillmere Local ends: its folder or its socket was removed.");
      void this.stop();
    }
  }

  /** It counts looks, not time: after the computer's sleep its clients need a moment. */
  #isLeftAlone(): boolean {
    this.#unusedLooks = this.#server.takeUse() ? 0 : this.#unusedLooks + 1;
    if (this.#unusedLooks < UNUSED_LOOKS) return false;
    this.#unusedLooks = 0;
    return !this.#isWanted();
  }

  /** From the main event loop, so that a stuck one shows. */
  #beat(): void {
    this.#beatAt = this.#now();
    const heartbeatAt = new Date(this.#beatAt).toISOString();
    try {
      writeRunningCopy({ ...this.#copy, heartbeatAt }, this.#env);
    } catch (error) {
      this.#log.fault(error, "heartbeat");
    }
  }

  async #stop(): Promise<void> {
    clearInterval(this.#look);
    clearInterval(this.#messageLook);
    const isInPlace = this.#lock.isInPlace();
    await this.#server.close();
    await this.#jobs?.stop();
    // A store that does not close loses nothing: what it answered is on disk.
    const closed = this.#backend.close().catch((error) => this.#log.fault(error, "closing"));
    await Promise.race([closed, sleep(FAREWELL_MS, undefined, { ref: false })]);
    if (isInPlace) {
      rmSync(runningCopyPath(this.#env), { force: true });
      this.#log.line("Quillmere Local stopped.");
    }
    this.#lock.release();
    process.off("uncaughtExceptionMonitor", this.#log.fault);
  }
}
