import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { NODE_FLAGS } from "@quillmere/desktop-host/node-flags.ts";
import { BROWSER_FOLDERS } from "@quillmere/desktop-host/test-environment.ts";
import { at } from "../desktop.ts";

/** Asks the app to run a function, given as source text, in a window's page or in its own process. */
export interface PageCall {
  n: number;
  page: "main" | "preferences" | "none";
  source: string;
}

type PageAnswer = { n: number; value: unknown } | { n: number; failure: string };

/** How long a minute is for the fast test app. */
export const FAST_MINUTE_MS = 200;

/**
 * The built app as a process of its own. Without a display its windows stay unseen. `program` is one
 * of the test apps in `vite.config.ts`.
 */
export class TestApp {
  readonly process: ChildProcess;
  output = "";
  readonly #closed: Promise<unknown>;
  #calls = 0;

  constructor(env: NodeJS.ProcessEnv, args: string[] = [], program = "test-app") {
    const file = at(`dist/main/${program}.js`);
    this.process = spawn(process.execPath, [...NODE_FLAGS, file, ...args], {
      // A killed browser leaves its socket in the temporary folder.
      env: { ...BROWSER_FOLDERS, TMPDIR: env.HOME, ...env },
      stdio: ["ignore", "pipe", "pipe", "ipc"],
    });
    this.#closed = once(this.process, "close");
    for (const stream of [this.process.stdout, this.process.stderr]) {
      stream?.setEncoding("utf8").on("data", (chunk) => {
        this.output += chunk;
      });
    }
  }

  /** Asks a running app to end. Windows has no signal that a program hears from another one. */
  quit(): void {
    if (process.platform !== "win32") this.process.kill("SIGTERM");
    else void this.inPage(`() => process.emit("SIGTERM")`, "none");
  }

  /** The status it ended with, once all its output is here; null when a signal ended it. */
  async ended(): Promise<number | null> {
    await this.#closed;
    return this.process.exitCode;
  }

  /** Runs an arrow function, given as source text, in the page. */
  async inPage(source: string, page: PageCall["page"] = "main"): Promise<unknown> {
    const n = ++this.#calls;
    const answered = new Promise<PageAnswer>((resolve) => {
      const hear = (answer: PageAnswer) => {
        if (answer.n !== n) return;
        this.process.off("message", hear);
        resolve(answer);
      };
      this.process.on("message", hear);
    });
    this.process.send({ n, page, source } satisfies PageCall);
    const answer = await answered;
    if ("failure" in answer) throw new Error(answer.failure);
    return answer.value;
  }
}
