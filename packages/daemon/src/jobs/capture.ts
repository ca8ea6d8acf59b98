import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { CaptureEngine } from "@quillmere/capture/engine.ts";
import { locksIn } from "@quillmere/capture/held-repositories.ts";
import { CaptureRoutes } from "@quillmere/capture/routes.ts";
import { freeLocksOfDeadThread } from "@quillmere/computer/files/lock-folder.ts";
import { captureHere } from "../capture-here.ts";
import type { JobsOptions } from "./jobs.ts";

/** How soon it begins after the first repository was enabled. */
const LOOK_MS = 2_000;

/** Reads the agents' sessions, once there is a repository to read them for. */
export class Capture {
  readonly #options: Pick<JobsOptions, "env" | "stores" | "log">;
  #look: NodeJS.Timeout | undefined;
  #engine: CaptureEngine | undefined;

  constructor(options: Pick<JobsOptions, "env" | "stores" | "log">) {
    this.#options = options;
  }

  start(): void {
    this.#look = setInterval(() => this.#lookForRepositories(), LOOK_MS);
    this.#lookForRepositories();
  }

  /** Captures from the first time on that somebody asks for it. */
  get engine(): CaptureEngine {
    clearInterval(this.#look);
    this.#engine ??= this.#begin();
    return this.#engine;
  }

  async stop(): Promise<void> {
    clearInterval(this.#look);
    await this.#engine?.stop();
  }

  #lookForRepositories(): void {
    if (readEnabledRoots(this.#options.env).length > 0) void this.engine;
  }

  #begin(): CaptureEngine {
    const { env, stores, log } = this.#options;
    const routes = new CaptureRoutes({ env, local: stores });
    const roots = () => readEnabledRoots(env);
    const here = captureHere(env, routes);
    freeLocksOfDeadThread(locksIn(here.folder));
    const engine = new CaptureEngine({ ...here, roots, log });
    engine.start();
    return engine;
  }
}
