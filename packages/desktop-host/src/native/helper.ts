import { type ChildProcessByStdio, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { asciiJson } from "./ascii-json.ts";
import type { HelperNews, HelperOrders } from "./helper-messages.ts";

export interface HelperOptions {
  /** A program of the system and its arguments. */
  command: string[];
  /** What it reads before all else. */
  opening?: object;
  env: NodeJS.ProcessEnv;
  hear(news: HelperNews): void;
  /** It has ended, or could not start: what it was asked has no answer. */
  onEnd(): void;
  log(line: string): void;
}

/** One that ended sooner would only end again: it starts when somebody asks it for something. */
const SHORTEST_LIFE_MS = 10_000;

/**
 * A program of the system that shows what the browser can't, such as a tray icon. It runs from the
 * first call on, reads one JSON object a line, and ends by itself when this process does.
 */
export class Helper {
  readonly #options: HelperOptions;
  readonly #shown = new Map<string, string>();
  #process: ChildProcessByStdio<Writable, Readable, null> | undefined;
  #canStart = true;

  constructor(options: HelperOptions) {
    this.#options = options;
  }

  /** What it shows until the next such call: a helper that starts anew is told again. */
  show(order: Pick<HelperOrders, "tray" | "overlay">): void {
    const kind = Object.keys(order).join();
    const line = lineOf(order);
    // A window that has opened since has no overlay yet.
    if (this.#shown.get(kind) === line && !order.overlay) return;
    this.#shown.set(kind, line);
    if (this.#process) this.#process.stdin.write(line);
    else if (this.#canStart) this.#start();
  }

  /** Has it do something once. */
  act(order: Pick<HelperOrders, "apps" | "folders">): void {
    this.#process ??= this.#start();
    this.#process.stdin.write(lineOf(order));
  }

  stop(): void {
    this.#canStart = false;
    this.#process?.stdin.end();
  }

  #start() {
    const { command, opening, env, hear, onEnd, log } = this.#options;
    const [program = "", ...args] = command;
    const startedAt = performance.now();
    const helper = spawn(program, args, {
      env,
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
    });
    this.#process = helper;
    helper.stdin.on("error", () => {}); // it has ended, which is heard below
    const end = (why: string) => {
      this.#process = undefined;
      if (this.#canStart) log(`The tray icon is missing: ${why}`);
      this.#canStart &&= performance.now() - startedAt > SHORTEST_LIFE_MS;
      onEnd();
      if (this.#canStart) this.#start();
    };
    helper.on("error", (error) => end(error.message));
    helper.on("exit", () => end(`${program} has ended.`));
    createInterface({ input: helper.stdout }).on("line", (line) => {
      if (line.startsWith("{")) hear(JSON.parse(line)); // else a warning of the system's program
    });
    if (opening) helper.stdin.write(lineOf(opening));
    for (const line of this.#shown.values()) helper.stdin.write(line);
    return helper;
  }
}

function lineOf(message: object): string {
  return `${asciiJson(message)}\n`;
}
