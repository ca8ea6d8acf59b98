import { randomUUID } from "node:crypto";
import { hostname } from "node:os";
import { setTimeout as sleep } from "node:timers/promises";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { activityAfter } from "@quillmere/capture/activity.ts";
import { docWords } from "@quillmere/capture/handed-docs.ts";
import { noteLaunched } from "@quillmere/daemon/launched-sessions.ts";
import type { AgentActivityStatus } from "@quillmere/schema/activity.ts";
import { SessionDocAttached } from "@quillmere/schema/events/docs.ts";
import type { EventEnvelope } from "@quillmere/schema/events/envelope.ts";
import {
  MessagePostedPayload,
  type SessionContentBlock,
} from "@quillmere/schema/events/messages.ts";
import {
  PermissionResolvedPayload,
  type PermissionResolvedPayload as Resolved,
} from "@quillmere/schema/events/runs.ts";
import { StopRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import { AUTO_FALLBACK_MODE } from "@quillmere/schema/permission-modes.ts";
import { clientAt, machineAt } from "../runtime/run-place.ts";
import { docsFolder } from "./agent-docs.ts";
import { ClaudeAgent, type ToolAsk } from "./claude-agent.ts";
import { RunLog } from "./run-log.ts";
import { isOrdered, type RunOrder, saveOrder } from "./run-order.ts";
import { askId, closingOption, DECIDE, isQuestion, shownAsk, toolAnswer } from "./tool-asks.ts";
import type { RunWorktree } from "./worktree.ts";

const POLL_MS = 1_000;
const LEASE_MS = 60_000;
/** A finished turn may be followed by another message. */
const IDLE_MS = 10 * 60_000;
const PROVIDER = "local-supervisor";

export interface RunOptions {
  order: RunOrder;
  worktree: RunWorktree;
  /** The agent's program. */
  program: string;
  /** The agent has been in the session, and goes on by itself. */
  resumes: boolean;
  /** What the agent is told before it begins. */
  instruction?: string;
  env: Environment;
  now: () => number;
}

type Ending = { reason: "stopped" | "host_shutdown" | "session_ended" };

/**
 * A message of the log for the agent. By its first line capture knows it again in the agent's own
 * file, where it must not count as new.
 */
function handedText({ messageId, text }: MessagePostedPayload, senderName: string): string {
  return `[Quillmere message ${messageId} from ${senderName}]\n${text}`;
}

/** One launched agent, from its first words to the end. */
export class Run {
  readonly #options: RunOptions;
  readonly #runId = randomUUID();
  readonly #log: RunLog;
  readonly #agent: ClaudeAgent;
  readonly #asks = new Map<string, ToolAsk>();
  /** Words about docs for an agent that waits. */
  readonly #docs: string[] = [];
  /** Attached docs that could not be read yet: each poll tries them again. */
  readonly #missedDocs: EventEnvelope[] = [];
  #cursor: string | null = null;
  #hasBegun = false;
  #ending: Ending | undefined;
  /** Set once the agent was told to end; settles when all that it started has ended, too. */
  #leaving: Promise<void> | undefined;
  /** The session's log has the start of this run. */
  #isLogged = false;
  /** When the agent handed the turn back; none while it works. */
  #idleSince: number | undefined;

  constructor(options: RunOptions) {
    const { order, worktree, program, resumes, instruction, env, now } = options;
    const { request, mode } = order;
    this.#options = options;
    this.#log = new RunLog(order, env, now);
    noteLaunched(request.sessionId, order.place, env);
    this.#agent = new ClaudeAgent(
      {
        program,
        cwd: worktree.folder,
        env,
        sessionId: request.sessionId,
        resumes,
        mode: request.planFirst ? "plan" : mode,
        model: request.model,
        effort: request.effort,
        docsFolder: docsFolder(request.requestId, env),
        instruction,
      },
      {
        onMode: (actual) => void this.#noteMode(actual),
        onAsk: (ask) => void this.#ask(ask),
        onCancel: (requestId) => void this.#closeAsk(requestId),
        onCall: ({ id, name, input }) => {
          void this.#show({ kind: "tool_use", toolUseId: id, name, input });
        },
        onTurnEnd: () => {
          this.#idleSince = now();
          void this.#tell({ state: "waiting" });
        },
      },
    );
  }

  /** Settles once the log knows how it ended. */
  async carryOut(): Promise<void> {
    const { order, env } = this.#options;
    const ended = this.#agent.ended.then(() => "ended" as const);
    await this.#noteStart();
    this.#isLogged = true;
    this.#saveEnding();
    for (let waitMs = 0; (await Promise.race([ended, sleep(waitMs)])) !== "ended"; ) {
      waitMs = POLL_MS;
      if (!isOrdered(order, env)) return this.end({ reason: "host_shutdown" });
      const isHeard = await this.#poll().then(
        () => true,
        () => false,
      );
      if (isHeard) this.#begin();
      const isIdle = this.#options.now() - (this.#idleSince ?? this.#options.now()) > IDLE_MS;
      if (isIdle) void this.end({ reason: "session_ended" });
    }
    await this.#noteEnd();
    await this.#leaving;
  }

  async end(ending: Ending): Promise<void> {
    if (this.#ending) return;
    this.#ending = ending;
    this.#saveEnding();
    if (this.#idleSince === undefined) this.#agent.interrupt();
    this.#leaving = this.#agent.leave();
    await this.#leaving;
  }

  /** Notes how the run ends, so that `runtime` can log it should this process die before. */
  #saveEnding(): void {
    const { order, env } = this.#options;
    if (!this.#isLogged || !isOrdered(order, env)) return;
    const begun = { runId: this.#runId, ending: this.#ending?.reason ?? "abandoned" } as const;
    saveOrder({ ...order, pid: process.pid, begun }, env);
  }

  /**
   * Gives the agent its first words. Not before a poll has been answered: the agent may ask at once, and
   * only polls bring the answers. A session that goes on gets a message instead, like any other.
   */
  #begin(): void {
    const { request } = this.#options.order;
    if (this.#hasBegun || request.resume || this.#ending) return;
    this.#hasBegun = true;
    this.#say(request.prompt);
  }

  #say(text: string): void {
    this.#idleSince = undefined;
    this.#agent.say(text);
    // What it asked before still waits for its answer.
    void this.#tell({ state: this.#asks.size > 0 ? "waiting" : "thinking" });
  }

  /** Renews the lease, and hears what people want of this run. */
  async #poll(): Promise<void> {
    const { order, env } = this.#options;
    const { runtimeId } = order.request;
    const input = { runtimeId, runs: [this.#runId], after: this.#cursor };
    const work = await machineAt(order.place, env).mutate("runtimes.poll", input);
    this.#cursor = work.cursor;
    for (const { payload } of work.answers) {
      const answer = PermissionResolvedPayload.safeParse(payload).data;
      if (answer) this.#answer(answer);
    }
    // The first words come before the messages that people added while the run waited to start.
    if (work.stops.length === 0) this.#begin();
    // In the order of the log: words that follow an interruption begin a new turn.
    const orders = [...this.#missedDocs.splice(0), ...work.messages, ...work.stops].sort(
      (one, other) => (one.id < other.id ? -1 : 1),
    );
    for (const event of orders) {
      if (event.type === "quillmere.session.message_posted") await this.#deliver(event);
      else if (event.type === "quillmere.session.doc_attached") {
        // What people said after it must reach the agent all the same.
        await this.#handDoc(event).catch(() => this.#missedDocs.push(event));
      } else this.#stop(event);
    }
  }

  #stop({ type, payload }: EventEnvelope): void {
    const request = StopRequestedPayload.safeParse(payload).data;
    if (type === "quillmere.session.interrupted") this.#agent.interrupt();
    else if (request && !request.jobs) void this.end({ reason: "stopped" });
  }

  async #ask(ask: ToolAsk): Promise<void> {
    const { request } = this.#options.order;
    if (isQuestion(ask) && request.questions === "decide") {
      this.#agent.answer(ask, DECIDE);
      return;
    }
    this.#asks.set(askId(ask), ask);
    const { sessionId, harness } = request;
    const shown = { sessionId, runId: this.#runId, harness, ...shownAsk(ask) };
    await this.#log.append("quillmere.session.permission_requested", shown, `ask:${askId(ask)}`);
    await this.#tell({ state: "waiting" });
  }

  /** The agent took a question back: closed, so that nobody is asked for it any more. */
  async #closeAsk(agentsId: string): Promise<void> {
    // The end of a run closes all that it had asked.
    if (this.#ending) return;
    const ask = [...this.#asks.values()].find(({ request_id }) => request_id === agentsId);
    if (!ask) return;
    const requestId = askId(ask);
    this.#asks.delete(requestId);
    const { sessionId } = this.#options.order.request;
    const closed = { sessionId, requestId, optionId: closingOption(ask) };
    await this.#log.append("quillmere.session.permission_resolved", closed, `closed:${requestId}`);
  }

  #answer(answer: Resolved): void {
    const ask = this.#asks.get(answer.requestId);
    if (!ask) return;
    this.#asks.delete(answer.requestId);
    this.#agent.answer(ask, toolAnswer(ask, answer, this.#options.order.mode));
    if (answer.optionId === "approve") void this.#notePlanApproved(answer.requestId);
    void this.#tell({ state: "thinking" });
  }

  /**
   * Hands a message to the agent and logs a receipt for it. The message is in the log already: capture
   * knows it again by its first line in the agent's own file.
   */
  async #deliver({ id, actor, payload }: EventEnvelope): Promise<void> {
    const { sessionId, harness } = this.#options.order.request;
    const message = MessagePostedPayload.safeParse(payload).data;
    if (!message) return;
    const { messageId } = message;
    const via = this.#idleSince === undefined ? "step" : "stop";
    const words = handedText(message, await this.#nameOf(actor.id));
    this.#say([words, ...this.#docs.splice(0)].join("\n\n"));
    const receipt = { sessionId, messageId, messageEventId: id, senderPrincipalId: actor.id };
    await this.#log.append(
      "quillmere.session.message_delivered",
      { ...receipt, via, harness },
      `${messageId}:delivered`,
    );
  }

  /** An agent that waits hears of it with the next message: a doc alone is no reason to begin a turn. */
  async #handDoc({ payload }: EventEnvelope): Promise<void> {
    const { place, request } = this.#options.order;
    const { sessionId, requestId } = request;
    const attached = SessionDocAttached.safeParse(payload).data;
    const docs = await machineAt(place, this.#options.env).query("runtimes.docs", { sessionId });
    const doc = docs.find(({ docEntityId }) => docEntityId === attached?.docId);
    if (!doc) return;
    const words = docWords({ text: doc.text, doc }, docsFolder(requestId, this.#options.env));
    const handed = `[Quillmere message ${doc.docEntityId} from the people of this session]\n${words}`;
    if (this.#idleSince === undefined) this.#say(handed);
    else this.#docs.push(handed);
  }

  async #nameOf(principalId: string): Promise<string> {
    const { order, env } = this.#options;
    const names = await clientAt(order.place, env)
      .query("terminal.names", { ids: [principalId] })
      .catch(() => undefined);
    return names?.[principalId] ?? "a teammate";
  }

  /** What was asked for may not be available: then the run says what it does in its place. */
  async #noteMode(actual: string): Promise<void> {
    const { request, mode: wanted } = this.#options.order;
    if (request.planFirst || actual === wanted) return;
    const mode = wanted === "auto" ? AUTO_FALLBACK_MODE : actual;
    if (mode !== actual) this.#agent.setMode(mode);
    const change = { sessionId: request.sessionId, runId: this.#runId, mode, requested: wanted };
    await this.#log.append("quillmere.session.run_mode_changed", change, `${this.#runId}:mode`);
  }

  /** A run that began with a plan goes on in the mode that it was meant for. */
  async #notePlanApproved(requestId: string): Promise<void> {
    const { request, mode } = this.#options.order;
    if (!request.planFirst) return;
    const change = { sessionId: request.sessionId, runId: this.#runId, mode };
    await this.#log.append("quillmere.session.run_mode_changed", change, `approved:${requestId}`);
  }

  #noteStart(): Promise<void> {
    const { order, worktree } = this.#options;
    const { sessionId, harness, repository, planFirst } = order.request;
    const start = {
      sessionId,
      runId: this.#runId,
      tier: "local",
      provider: PROVIDER,
      placement: {
        kind: "local",
        host: hostname(),
        pid: process.pid,
        supervisorId: this.#runId,
        cwd: worktree.folder,
        worktree: { branch: worktree.branch, checkout: order.checkout },
      },
      harness,
      leaseTtlMs: LEASE_MS,
      repository,
      permissionMode: planFirst ? "plan" : order.mode,
    } as const;
    return this.#log.append("quillmere.session.run_started", start, `${this.#runId}:started`);
  }

  async #noteEnd(): Promise<void> {
    const { sessionId } = this.#options.order.request;
    const { status, lastWords } = await this.#agent.ended;
    const failure = {
      reason: "error",
      detail: lastWords || `It ended with status ${status}.`,
    } as const;
    const ending = this.#ending ?? (status === 0 ? { reason: "session_ended" as const } : failure);
    const end = { sessionId, runId: this.#runId, ...ending };
    await this.#log.append("quillmere.session.run_ended", end, `${this.#runId}:ended`);
    if (ending.reason === "session_ended") {
      const key = `${this.#runId}:session-ended`;
      await this.#log.append("quillmere.session.ended", { sessionId, reason: "exit" }, key);
    }
  }

  #show(call: SessionContentBlock): Promise<void> {
    const { order, worktree, now } = this.#options;
    const { sessionId, harness } = order.request;
    const at = new Date(now()).toISOString();
    const said = { kind: "message", session: sessionId, id: "", at, role: "assistant" } as const;
    const fact = { ...said, text: "", blocks: [call] };
    const status = activityAfter([fact], harness, worktree.folder);
    return status ? this.#tell(status) : Promise.resolve();
  }

  /** For the moment only: what cannot be told now is not worth a second try. */
  async #tell(status: Pick<AgentActivityStatus, "state" | "tool">): Promise<void> {
    const { order, env, now } = this.#options;
    const { sessionId, harness } = order.request;
    const since = new Date(now()).toISOString();
    const told = { ...status, since, source: "runtime", harness } as const;
    await machineAt(order.place, env)
      .mutate("capture.activity", { sessionId, status: told })
      .catch(() => undefined);
  }
}
