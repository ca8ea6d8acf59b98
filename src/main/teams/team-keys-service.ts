/*
 * Reads and changes team keys by running the tool's `memory key` commands, mostly in the folder of
 * the repository concerned. Input from the window arrives as `unknown` and is checked first, so a
 * refused name, key or path starts no run. Answers then pass through the schemas of the
 * neighbouring file. Expected failures come back as values; only `keys` without any repository
 * throws, because its view has no place for a message.
 */
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import type { EnabledRepository } from "@quillmere/schema/bridge/repositories.ts";
import type { RepositoryKeyState, TeamKeysView } from "@quillmere/schema/bridge/team-keys.ts";
import type { Bridge } from "../../shared/bridge.ts";
import type { CliCommand } from "../cli/command.ts";
import { type CliJsonResult, type RunOptions, runQuillmereJson, UNKNOWN_FORM } from "../cli/run.ts";
import {
  enabledRepositories,
  listedRepository,
  NOT_LISTED,
} from "../repositories/enabled-repositories.ts";
import {
  AddAnswer,
  automaticKey,
  ListAnswer,
  NewAnswer,
  RepositoryKey,
  SharingAnswer,
  UseAnswer,
} from "./team-key-answers.ts";

const KEY_NAME = /^[A-Za-z0-9._-]{1,64}$/;
const KEY_MARKER = "quillmere:team-key:1";
/** A key is one line of about 100 characters. */
const KEY_TEXT_MAX = 1_000;

/** A slow remote must not hold the panel up. */
const SHARING_LIMIT_MS = 8_000;
/** Reads what the team shared, or runs the repository's hooks. */
const GIT_LIMIT_MS = 90_000;

const NAME_REFUSED = {
  ok: false,
  message: "A key name is letters, digits, dot, dash or underscore, up to 64.",
} as const;

type Keys = Bridge["team"];

/** The keys with which this computer reads what teams share through their repositories. */
export class TeamKeysService {
  readonly #cli: () => CliCommand | undefined;
  readonly #env: Environment;

  constructor({ cli, env }: { cli: () => CliCommand | undefined; env: Environment }) {
    this.#cli = cli;
    this.#env = env;
  }

  /** One repository after the other. One that cannot be read says why, and stops no other. */
  async keys(): Promise<TeamKeysView> {
    const enabled = enabledRepositories(this.#env);
    // Without a repository there is no folder to ask in, so one run in the home folder fetches the
    // key names alone.
    if (enabled.length === 0) {
      const answer = await this.#run(["list"]);
      if (!answer.ok) throw new Error(answer.message);
      return { keys: ListAnswer.parse(answer.value).keys, repositories: [] };
    }
    const view: TeamKeysView = { keys: [], repositories: [] };
    for (const repository of enabled) {
      const { keys, state } = await this.#repository(repository);
      // Each list names the computer's keys, so the last repository that answered wins. One that
      // failed brings no `keys` and leaves the earlier ones in place; if all fail, the list stays
      // empty.
      if (keys) view.keys = keys;
      view.repositories.push(state);
    }
    return view;
  }

  /** Makes a key; its text is for the person to hand over. */
  async create(name: unknown): ReturnType<Keys["createKey"]> {
    const trimmed = typeof name === "string" ? name.trim() : "";
    if (!KEY_NAME.test(trimmed)) return NAME_REFUSED;
    const answer = await this.#run(["new", trimmed]);
    if (!answer.ok) return answer;
    // The key's text has no fallback: without it there is nothing to hand over, so such an answer
    // is a failure. A missing id only falls back to the name that was asked for.
    const made = NewAnswer.safeParse(answer.value).data;
    if (!made) return { ok: false, message: UNKNOWN_FORM };
    return { ok: true, id: made.id ?? trimmed, key: made.key, notice: made.notice };
  }

  /** Takes a key that a teammate handed over. */
  async add(key: unknown, path: unknown): ReturnType<Keys["addKey"]> {
    if (typeof key !== "string" || key.trim() === "") {
      const message = `Paste the team key a teammate shared with you. It starts with ${KEY_MARKER}.`;
      return { ok: false, message };
    }
    // Measured before trimming, so the spaces around a pasted key count too.
    if (key.length > KEY_TEXT_MAX) {
      const message = `That is not an Quillmere team key (a team key starts with ${KEY_MARKER}).`;
      return { ok: false, message };
    }
    // No path at all is allowed and means the home folder; a path that is given must be on the
    // list.
    const repository = path == null ? undefined : listedRepository(path, this.#env);
    if (path != null && !repository) return NOT_LISTED;
    // The dash tells the tool to read the key from standard input. Arguments can show up in the
    // system's list of processes, so the key stays out of them.
    const answer = await this.#run(["add", "-"], {
      cwd: repository?.path,
      stdin: key.trim(),
      timeoutMs: GIT_LIMIT_MS,
    });
    return answer.ok ? { ok: true, ...AddAnswer.parse(answer.value) } : answer;
  }

  /** Lets a repository share with a key that this computer holds. */
  async use(path: unknown, name: unknown): ReturnType<Keys["useKey"]> {
    const repository = listedRepository(path, this.#env);
    if (!repository) return NOT_LISTED;
    // Not trimmed, unlike in `create`: this name must match a key exactly, and "crew " is refused.
    if (typeof name !== "string" || !KEY_NAME.test(name)) return NAME_REFUSED;
    const answer = await this.#run(["use", name], {
      cwd: repository.path,
      timeoutMs: GIT_LIMIT_MS,
    });
    if (!answer.ok) return answer;
    const { written, commit, lines } = UseAnswer.parse(answer.value);
    return { ok: true, written, committed: commit.kind === "committed", lines };
  }

  async #repository({
    path,
    name,
  }: EnabledRepository): Promise<{ keys?: string[]; state: RepositoryKeyState }> {
    // What is shown while nothing is known. Later spreads write over it, so a repository that
    // fails still has each of these fields.
    const unread = { path, name, key: null, held: false, remote: false, sharingOff: null };
    const answer = await this.#run(["list"], { cwd: path });
    if (!answer.ok) return { state: { ...unread, error: answer.message } };
    const { keys, repo, error } = ListAnswer.parse(answer.value);
    const own = RepositoryKey.safeParse(repo).data;
    // Asked only where there is a remote, which spares the others a second run.
    const sharingOff = own?.remote ? await this.#whySharingIsOff(path) : null;
    // `own` may be undefined when the tool sent no `repo`; spreading that adds nothing, and the
    // unread values stay.
    return { keys, state: { ...unread, ...own, error, sharingOff, ...automaticKey(repo) } };
  }

  async #whySharingIsOff(path: string): Promise<string | null> {
    const options = { cwd: path, timeoutMs: SHARING_LIMIT_MS };
    const answer = await runQuillmereJson(this.#cli(), ["team", "sharing", "status"], options);
    // A failure, a timeout and sharing that is on all end as null, so this extra question never
    // makes the repository itself look unreadable.
    return (answer.ok && SharingAnswer.safeParse(answer.value).data?.line) || null;
  }

  #run(args: string[], options: RunOptions & { stdin?: string } = {}): Promise<CliJsonResult> {
    // `cwd` is put after the spread below because `add` may pass it as undefined, which would
    // otherwise replace the home folder.
    const cwd = options.cwd ?? homeFolder(this.#env);
    return runQuillmereJson(this.#cli(), ["memory", "key", ...args], { ...options, cwd });
  }
}
