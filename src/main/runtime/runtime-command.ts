import { type ChildProcessByStdio, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import type { z } from "zod";
import type { Backend } from "../../shared/shell-state.ts";
import type { CliCommand } from "../cli/command.ts";
import { complain, say } from "../log.ts";
import { endWithApp } from "../quit/leftovers.ts";

export interface RuntimeCommandOptions {
  cliCommand: () => CliCommand | undefined;
  /** The backend that the windows show, once they show one. */
  backend: () => Backend | undefined;
}

type RuntimeProcess = ChildProcessByStdio<null, Readable, Readable>;

/** Runs the tool's `runtime` command and its short forms, all for the backend that is shown. */
export class RuntimeCommand {
  readonly #options: RuntimeCommandOptions;

  constructor(options: RuntimeCommandOptions) {
    this.#options = options;
  }

  /** Starts the command; what it prints goes to the log. Throws when there is no tool. */
  start(args: string[], { isQuiet = false } = {}): RuntimeProcess {
    const cli = this.#options.cliCommand();
    if (!cli) throw new Error("Quillmere CLI not found: build apps/cli first.");
    const backend = this.#options.backend();
    const child = spawn(cli.command, [...cli.args, ...args], {
      env: backend ? { ...cli.env, QUILLMERE_BACKEND: backend } : cli.env,
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
    });
    child.stdout.setEncoding("utf8");
    child.stderr.setEncoding("utf8");
    if (!isQuiet) child.stdout.on("data", (chunk) => say(`[runtime] ${chunk.trimEnd()}`));
    child.stderr.on("data", (chunk) => complain(`[runtime] ${chunk.trimEnd()}`));
    return child;
  }

  /** Succeeds with the command. */
  async run(args: string[]): Promise<void> {
    await ending(this.start(args), args);
  }

  /** Answers the entries that are understood of the JSON list that the command prints. */
  async readList<Entry extends z.ZodType>(
    args: string[],
    entry: Entry,
  ): Promise<z.output<Entry>[]> {
    const child = this.start(args, { isQuiet: true });
    let printed = "";
    child.stdout.on("data", (chunk) => {
      printed += chunk;
    });
    await ending(child, args);
    return understoodList(entry).safeParse(parseJson(printed)).data ?? [];
  }
}

function ending(child: RuntimeProcess, args: string[]): Promise<void> {
  endWithApp(child);
  return new Promise((resolve, reject) => {
    child.on("error", reject);
    child.on("close", (status) => {
      if (status === 0) resolve();
      else reject(new Error(`quillmere ${args.join(" ")} exited ${status}`));
    });
  });
}
