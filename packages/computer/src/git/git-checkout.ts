import { execFileSync } from "node:child_process";
import { basename, dirname } from "node:path";
import { errorCode } from "../files/error-code.ts";
import { realPath } from "../files/path-within.ts";
import { harmlessGit } from "./harmless.ts";
import { runHarmless, TOO_LATE } from "./run-git.ts";

const TIME_LIMIT_MS = 2_000;
// biome-ignore lint/style/noProcessEnv: what a child inherits anyway, less what would mislead it.
const ENVIRONMENT = process.env;
const GIT_FOLDERS = ["rev-parse", "--path-format=absolute", "--git-common-dir", "--git-dir"];
const CHECKOUT = ["rev-parse", "--show-toplevel"];

/**
 * The main checkout that a folder belongs to, also from inside a linked worktree; a bare repository
 * is its own. Blocks the thread while git runs.
 */
export function gitCheckoutRoot(folder: string): string | undefined {
  const git = gitFoldersOf(folder, ask(folder, GIT_FOLDERS));
  return git && realPath(git.checkout ?? (ask(git.askIn, CHECKOUT) || git.common));
}

/**
 * `gitCheckoutRoot` for callers that must keep their event loop free. They can wait longer, too, and a
 * git that does not answer in time is a failure: the folder may well be in a repository.
 */
export async function findGitCheckoutRoot(folder: string): Promise<string | undefined> {
  const git = gitFoldersOf(folder, await askLater(folder, GIT_FOLDERS));
  return git && realPath(git.checkout ?? ((await askLater(git.askIn, CHECKOUT)) || git.common));
}

/** "git@host:owner/name" and "https://host/owner/name" have an owner. */
export function ownerFromRemote(remote: string): string | undefined {
  const short = /^[^\s/:@]+@[^\s/:]+:([^\s/]+)\/[^\s/]+$/.exec(remote)?.[1];
  if (short) return short;
  const [owner, name] = URL.parse(remote)?.pathname.split("/").filter(Boolean) ?? [];
  return name ? owner : undefined;
}

/** Where a repository keeps its history, and its checkout or the folder in which git tells it. */
function gitFoldersOf(folder: string, answer: string) {
  const [common, own] = answer.split("\n");
  if (!common) return undefined;
  return {
    common,
    checkout: basename(common) === ".git" ? dirname(common) : undefined,
    // A submodule's history lies inside the repository around it. A linked worktree has a git
    // folder of its own and would tell itself.
    askIn: own === common ? folder : common,
  };
}

function ask(folder: string, question: string[]): string {
  try {
    const answer = execFileSync("git", question, {
      cwd: folder,
      env: harmlessGit(ENVIRONMENT),
      timeout: TIME_LIMIT_MS,
      windowsHide: true,
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    });
    return answer.trim();
  } catch {
    return "";
  }
}

function askLater(folder: string, question: string[]): Promise<string> {
  return runHarmless({ folder, env: ENVIRONMENT }, question).then(
    (answer) => answer.toString().trim(),
    (error) => {
      if (errorCode(error) === TOO_LATE) throw error;
      return "";
    },
  );
}
