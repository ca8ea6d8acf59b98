import { type GitSettings, withoutGitVariables } from "./harmless.ts";
import { remoteAccess } from "./remote-access.ts";
import { type GitOptions, runGit, runHarmless } from "./run-git.ts";

const NO_PROGRAMS = ["--no-ext-diff", "--no-textconv"];
const FLAGS = new Map([
  ["blame", ["--no-textconv"]],
  ["diff-tree", NO_PROGRAMS],
  ["log", NO_PROGRAMS],
  ["show", NO_PROGRAMS],
  // Git looks into a submodule with that one's settings.
  ["status", ["--ignore-submodules=dirty"]],
]);
/** Commands that read or write the files of a checkout, and would run its filters on them. */
const TOUCHES_FILES = new Set(["add", "blame", "checkout-index", "status", "worktree"]);
const FILTER = /^(filter\..*)\.[^.]+$/s;

/**
 * Asks git, without a shell and without a question to the person. Whatever the repository's settings
 * say, git starts no program but its own; a fetch or a push also those that the person chose for all
 * repositories. Rejects, with what git said as `stderr`, when it refuses or is late.
 */
export async function git(options: GitOptions, ...command: string[]): Promise<Buffer> {
  const [verb = "", ...rest] = command;
  if (verb === "fetch" || verb === "push") {
    const { variables, settings, flags } = await remoteAccess(options, verb);
    const own = { ...options, variables: { ...options.variables, ...variables } };
    return runHarmless(own, [verb, ...flags, ...rest], settings);
  }
  const filters = TOUCHES_FILES.has(verb) ? await withoutFilters(options) : [];
  return runHarmless(options, [verb, ...(FLAGS.get(verb) ?? []), ...rest], filters);
}

/** An answer as text, or nothing when git has none. */
export async function gitText(
  options: GitOptions,
  ...command: string[]
): Promise<string | undefined> {
  const answer = await git(options, ...command).catch(() => undefined);
  return answer?.toString().trim() || undefined;
}

/** Commits as if the person had typed it, with their hooks, filters and signature: they asked for it. */
export function commitAsPerson(options: GitOptions, ...rest: string[]): Promise<Buffer> {
  const env = { ...withoutGitVariables(options.env), GIT_TERMINAL_PROMPT: "0", LANGUAGE: "en" };
  return runGit(options, ["commit", ...rest], env);
}

/** A filter can have any name, and is turned off by it alone. */
async function withoutFilters(options: GitOptions): Promise<GitSettings> {
  const question = ["config", "--name-only", "-z", "--get-regexp", "^filter\\."];
  const names = await runHarmless({ ...options, input: undefined }, question).catch(() => "");
  const all = names.toString().split("\0");
  const filters = new Set(all.flatMap((name) => FILTER.exec(name)?.[1] ?? []));
  return [...filters].flatMap(
    (filter): GitSettings => [
      [`${filter}.clean`, ""],
      [`${filter}.smudge`, ""],
      [`${filter}.process`, ""],
      [`${filter}.required`, "false"],
    ],
  );
}
