import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { parseJson } from "@quillmere/auth-client/files/json-file.ts";
import { z } from "zod";

/** How long an agent may take to end by itself, and again when it is told to. */
const FAREWELL_MS = 1_500;
const LOOK_MS = 50;
const LAST_WORDS = 2_000;
const HAS_GROUPS = process.platform !== "win32";

const ToolAsk = z.object({
  type: z.literal("control_request"),
  request_id: z.string(),
  request: z.looseObject({
    subtype: z.literal("can_use_tool"),
    tool_name: z.string(),
    input: z.record(z.string(), z.unknown()),
    tool_use_id: z.string().optional(),
    title: z.string().optional(),
    description: z.string().optional(),
    permission_suggestions: z.array(z.unknown()).optional(),
  }),
});
/** The agent wants to use a tool and waits for an answer. */
export type ToolAsk = z.infer<typeof ToolAsk>;

const Init = z.object({
  type: z.literal("system"),
  subtype: z.literal("init"),
  permissionMode: z.string().optional(),
});
const Call = z.object({
  type: z.literal("tool_use"),
  id: z.string(),
  name: z.string(),
  input: z.record(z.string(), z.unknown()),
});
const Said = z.object({
  type: z.literal("assistant"),
  message: z.object({ content: z.array(z.unknown()) }),
});
const Cancel = z.object({ type: z.literal("control_cancel_request"), request_id: z.string() });
const TurnEnd = z.object({ type: z.literal("result") });

export type ToolAnswer =
  | {
      behavior: "allow";
      updatedInput: Record<string, unknown>;
      updatedPermissions?: unknown[];
    }
  | { behavior: "deny"; message: string };

export interface AgentEvents {
  /** The mode that it really works in. */
  onMode(mode: string): void;
  onAsk(ask: ToolAsk): void;
  /** An interruption took back what it asked. */
  onCancel(requestId: string): void;
  onCall(call: z.infer<typeof Call>): void;
  onTurnEnd(): void;
}

export interface AgentStart {
  program: string;
  cwd: string;
  env: Environment;
  sessionId: string;
  /** The session goes on, with all that was said in it. */
  resumes: boolean;
  mode: string;
  model?: string;
  effort?: string;
  /** Where docs to work from lie, or will. */
  docsFolder: string;
  /** What it is told before it begins. */
  instruction?: string;
}

/** Claude Code as our program talks to it: one JSON object per line, both ways. */
export class ClaudeAgent {
  readonly #child: ChildProcess;
  readonly #ended = Promise.withResolvers<{ status: number | null; lastWords: string }>();
  #lastWords = "";

  constructor(start: AgentStart, events: AgentEvents) {
    const { program, cwd, env } = start;
    this.#child = spawn(program, argumentsFor(start), {
      cwd,
      env,
      windowsHide: true,
      // A group of its own: what it starts can be ended with it.
      detached: HAS_GROUPS,
    });
    const { stdin, stdout, stderr } = this.#child;
    // It may end while we write.
    stdin?.on("error", () => undefined);
    if (stdout) createInterface(stdout).on("line", (line) => take(line, events));
    stderr?.setEncoding("utf8").on("data", (text: string) => {
      this.#lastWords = (this.#lastWords + text).slice(-LAST_WORDS);
    });
    this.#child.on("error", (error) => {
      this.#ended.resolve({ status: null, lastWords: error.message });
    });
    this.#child.on("close", (status) => {
      this.#ended.resolve({ status, lastWords: this.#lastWords.trim() });
    });
  }

  /** How it ended, whoever wanted that. */
  get ended(): Promise<{ status: number | null; lastWords: string }> {
    return this.#ended.promise;
  }

  say(text: string): void {
    this.#write({ type: "user", message: { role: "user", content: text } });
  }

  answer({ request_id }: ToolAsk, response: ToolAnswer): void {
    this.#write({
      type: "control_response",
      response: { subtype: "success", request_id, response },
    });
  }

  /** Stops the turn in flight. */
  interrupt(): void {
    this.#control({ subtype: "interrupt" });
  }

  setMode(mode: string): void {
    this.#control({ subtype: "set_permission_mode", mode });
  }

  /** Lets it end by itself, with all that it started, but not for ever. */
  async leave(): Promise<void> {
    this.#child.stdin?.end();
    for (const signal of ["SIGTERM", "SIGKILL"] as const) {
      for (let waited = 0; waited < FAREWELL_MS; waited += LOOK_MS) {
        if (!this.#signal(0)) return;
        await sleep(LOOK_MS);
      }
      this.#signal(signal);
    }
  }

  /** False when nobody is left to hear it. */
  #signal(signal: NodeJS.Signals | 0): boolean {
    const { pid } = this.#child;
    if (pid === undefined) return false;
    try {
      return process.kill(HAS_GROUPS ? -pid : pid, signal);
    } catch {
      return false;
    }
  }

  #control(request: object): void {
    this.#write({ type: "control_request", request_id: randomUUID(), request });
  }

  #write(record: object): void {
    this.#child.stdin?.write(`${JSON.stringify(record)}\n`);
  }
}

/** What comes from outside stands behind "=": it can never read as an option. */
function argumentsFor(start: AgentStart): string[] {
  const { sessionId, resumes, mode, model, effort, docsFolder, instruction } = start;
  return [
    "--output-format",
    "stream-json",
    "--verbose",
    "--input-format",
    "stream-json",
    "--permission-prompt-tool",
    "stdio",
    `--${resumes ? "resume" : "session-id"}=${sessionId}`,
    `--permission-mode=${mode}`,
    ...(model ? [`--model=${model}`] : []),
    ...(effort ? [`--effort=${effort}`] : []),
    `--add-dir=${docsFolder}`,
    ...(instruction ? [`--append-system-prompt=${instruction}`] : []),
  ];
}

function take(line: string, events: AgentEvents): void {
  const { onMode, onAsk, onCancel, onCall, onTurnEnd } = events;
  const record = parseJson(line);
  const ask = ToolAsk.safeParse(record).data;
  if (ask) onAsk(ask);
  const cancelled = Cancel.safeParse(record).data;
  if (cancelled) onCancel(cancelled.request_id);
  const mode = Init.safeParse(record).data?.permissionMode;
  if (mode) onMode(mode);
  for (const block of Said.safeParse(record).data?.message.content ?? []) {
    const call = Call.safeParse(block).data;
    if (call) onCall(call);
  }
  if (TurnEnd.safeParse(record).success) onTurnEnd();
}
