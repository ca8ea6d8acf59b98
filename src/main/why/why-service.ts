/*
 * Turns a commit, a file line or a pull request into runs of the command-line tool and hands back
 * its JSON answers, typed. Arguments arrive as unknown values, so each public method checks them
 * before they join the argument list. The runs share one private wrapper for the time limit and
 * the wording of errors, and an answer of an unexpected shape is refused. Resolving a target also
 * registers teammates' sessions with their repository root, which a later fork by owner can look
 * up.
 */
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import { pathWithin } from "@quillmere/computer/files/path-within.ts";
import { EVENT_ID, OBJECT_ID } from "@quillmere/schema/ids.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import {
  type ForkedSession,
  isWhyAnswer,
  isWhyOpenAnswer,
  isWhyTarget,
  type WhyAnswer,
  type WhyOpenAnswer,
} from "@quillmere/schema/why.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { FORK_INTO_AGENTS, PICK_FORK_AGENT } from "@quillmere/session-runtime/fork-agent.ts";
import { z } from "zod";
import type { CliCommand } from "../cli/command.ts";
import { runCliJson, UNKNOWN_FORM } from "../cli/run.ts";
import { NOT_PUBLISHED, type TeammatesService } from "../teammates/teammates-service.ts";

/**
 * The longest that one run of the tool may take: 90 seconds.
 */
const LIMIT_MS = 90_000;
const LAST_NUMBER = 1_000;

/** How the runner words a failed command; what follows is what the tool itself said. */
const FAILED_COMMAND = /^quillmere .*? failed \(exit [^)]*\): (.*)$/s;
/**
 * Matches a bare "Error: " as well as "TypeError: ", since the letters in front may be missing.
 */
const ERROR_CLASS = /^[A-Za-z]*Error: /;

/**
 * Only the version and the new session's id must be right. A missing or odd `from` or
 * `messageCount` becomes "" or 0, so that a fork already made is not reported as failed.
 */
const ForkAnswer = z.object({
  v: z.literal(1),
  forked: z.object({
    from: z.string().catch(""),
    intoSessionId: z.string().regex(OBJECT_ID),
    messageCount: z.number().catch(0),
  }),
});
const TeammatesSessions = understoodList(
  z.object({ state: z.literal("teammate"), owner: z.string(), sessionId: z.string() }),
);

interface WhyOptions {
  /**
   * Asked again for each run, so the command may change while the service lives.
   */
  cli: () => CliCommand | undefined;
  env: Environment;
  published: Pick<TeammatesService, "register" | "placeOf">;
}

/** Leads from a commit, a line or a pull request to the sessions behind it, and forks sessions. */
export class WhyService {
  readonly #options: WhyOptions;

  constructor(options: WhyOptions) {
    this.#options = options;
  }

  async resolve(target: unknown, folder: unknown): Promise<WhyAnswer> {
    const args = ["why", checkedTarget(target), "--json"];
    const answer = await this.#run(args, this.#folderFor(folder));
    if (!isWhyAnswer(answer)) throw new Error(UNKNOWN_FORM);
    this.#remember(answer);
    return answer;
  }

  /** `number` counts the sessions of an answer, from 1. */
  async open(target: unknown, number: unknown, folder: unknown): Promise<WhyOpenAnswer> {
    const args = ["why", checkedTarget(target), "--open", checkedNumber(number), "--json"];
    const answer = await this.#run(args, this.#folderFor(folder));
    if (!isWhyOpenAnswer(answer)) throw new Error(UNKNOWN_FORM);
    return answer;
  }

  async fork(
    target: unknown,
    number: unknown,
    folder: unknown,
    into: unknown,
  ): Promise<ForkedSession> {
    const what = ["why", checkedTarget(target), "--fork", checkedNumber(number)];
    const args = [...what, ...intoArgs(into), "--json"];
    return forkedOf(await this.#run(args, this.#folderFor(folder)));
  }

  /** Without an owner the session is the person's own; without an event it is forked whole. */
  async forkSession(
    sessionId: unknown,
    atEventId: unknown,
    owner: unknown,
    into: unknown,
  ): Promise<ForkedSession> {
    if (!isText(sessionId, OBJECT_ID)) throw new Error("Name the session to fork.");
    // Null counts as left out, here and for the owner below.
    const at = atEventId ?? undefined;
    if (at !== undefined && !isText(at, EVENT_ID)) throw new Error("Pick a message to fork from.");
    const publisher = owner ?? undefined;
    if (publisher !== undefined && !isText(publisher, OBJECT_ID)) {
      throw new Error("Name who published the session.");
    }
    const { env, published } = this.#options;
    // Stays undefined for the person's own session. An owner without a known place ends the call
    // below, instead of forking as if the session were the person's own.
    const place = publisher && (await published.placeOf(publisher, sessionId));
    if (publisher && !place) throw new Error(NOT_PUBLISHED);
    const args = [
      "fork",
      sessionId,
      ...(at === undefined ? [] : ["--at", at]),
      ...(place ? ["--owner", place.owner] : []),
      ...intoArgs(into),
      "--json",
    ];
    return forkedOf(await this.#run(args, place ? place.root : homeFolder(env)));
  }

  async #run(args: string[], cwd: string): Promise<unknown> {
    try {
      // The `await` keeps a rejected run inside this `try`; a bare return would skip the
      // rewording.
      return await runCliJson(this.#options.cli(), args, { cwd, timeoutMs: LIMIT_MS });
    } catch (cause) {
      throw new Error(reasonOf(cause), { cause });
    }
  }

  /** A window may suggest a folder. It counts only within a repository that saving is on for. */
  #folderFor(suggested: unknown): string {
    const { env } = this.#options;
    const home = homeFolder(env);
    // An empty string has to stop here, because `resolve("")` gives the process's working
    // directory.
    if (typeof suggested !== "string" || suggested === "" || suggested.includes("\0")) return home;
    // Folds `..` away before the comparison: `/work/app/../other` is tested as `/work/other`.
    const folder = resolve(suggested);
    const root = readEnabledRoots(env).find((enabled) => pathWithin(enabled, folder));
    // An agent's worktree may be gone by now: its repository answers too.
    return root === undefined ? home : ([folder, root].find(existsSync) ?? home);
  }

  /** A teammate's session can be opened later, also when no list has it. */
  #remember({ root, sessions }: WhyAnswer): void {
    if (typeof root !== "string") return;
    for (const { owner, sessionId } of TeammatesSessions.parse(sessions)) {
      this.#options.published.register(owner, sessionId, root);
    }
  }
}

function checkedTarget(target: unknown): string {
  if (isWhyTarget(target)) return target.trim();
  throw new Error("Name a commit, a file line (path:line) or a pull request.");
}

/**
 * Accepts whole numbers from 1 to 1000, both included; 0, 2.5 and the string "3" are refused.
 */
function checkedNumber(number: unknown): string {
  const isListed =
    typeof number === "number" && Number.isInteger(number) && number >= 1 && number <= LAST_NUMBER;
  if (!isListed) throw new Error("Pick a session from the list.");
  return String(number);
}

/**
 * No choice adds no flag, while an id that is not in the list throws instead of falling back.
 */
function intoArgs(agent: unknown): string[] {
  if (agent == null || agent === "") return [];
  const into = FORK_INTO_AGENTS.find(({ id }) => id === agent);
  if (into) return ["--into", into.id];
  throw new Error(PICK_FORK_AGENT);
}

function forkedOf(answer: unknown): ForkedSession {
  const forked = ForkAnswer.safeParse(answer).data?.forked;
  if (!forked) throw new Error(UNKNOWN_FORM);
  return forked;
}

/** What the person reads: the tool's own last line when it said anything. */
function reasonOf(failure: unknown): string {
  const message = messageOf(failure);
  // When the tool said "looking" and, on the next line, "Error: no such commit", the group holds
  // both lines and the person reads "no such commit".
  const said = FAILED_COMMAND.exec(message)?.[1];
  if (said === undefined) return message;
  const line = said
    .split("\n")
    .map((one) => one.trim())
    .findLast((one) => one !== "");
  // Output of nothing but blanks leaves no line, and then the whole message is used.
  return line?.replace(ERROR_CLASS, "") ?? message;
}

function isText(value: unknown, form: RegExp): value is string {
  return typeof value === "string" && form.test(value);
}
