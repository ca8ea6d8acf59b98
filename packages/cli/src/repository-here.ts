import type { Environment } from "@quillmere/computer/environment.ts";
import { realPath } from "@quillmere/computer/files/path-within.ts";
import { git, gitText } from "@quillmere/computer/git/git.ts";
import { findGitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import { checkoutsOf } from "@quillmere/computer/git/worktrees.ts";
import type { Surroundings } from "./command.ts";

/** The main checkout that a command is run in. Without one the command has nothing to do. */
export async function repositoryHere({
  cwd,
  env,
}: Pick<Surroundings, "cwd" | "env">): Promise<string> {
  const root = await findGitCheckoutRoot(cwd);
  const isBare = root && (await gitText({ folder: cwd, env }, "rev-parse", "--is-bare-repository"));
  if (root && isBare !== "true") return root;
  throw new Error(root ? BARE : await whyNone(cwd, env));
}

/** Where a repository's own files are changed: in a bare one, the worktree that the command is run in. */
export async function checkoutHere(
  root: string,
  { cwd, env }: Pick<Surroundings, "cwd" | "env">,
): Promise<string> {
  if (checkoutsOf(root).includes(root)) return root;
  return (await worktreeTop({ folder: cwd, env })) ?? root;
}

/** The top of the worktree that a folder belongs to, a linked one too. */
export async function worktreeTop(options: GitOptions): Promise<string | undefined> {
  const top = await gitText(options, "rev-parse", "--show-toplevel");
  // On Windows git tells a path with other slashes than everything else does.
  return top && realPath(top);
}

const BARE =
  "This is a bare repository, in which nobody works, so there is nothing to save sessions for. Run this in a checkout of it.";

/** Without git nothing is found anywhere, which is no answer. */
export async function assertGit(env: Environment): Promise<void> {
  if (await gitText({ folder: "/", env }, "--version")) return;
  throw new Error("Git could not be found on this computer. Install it, then try again.");
}

async function whyNone(cwd: string, env: Environment): Promise<string> {
  await assertGit(env);
  const said = await git({ folder: cwd, env }, "rev-parse", "--git-dir").then(
    () => "",
    (error) => String(error.stderr),
  );
  const others = /dubious ownership in repository at '(.+)'/.exec(said)?.[1];
  return others
    ? `${others} belongs to another user of this computer, so git does not read it. If you trust it, run git config --global --add safe.directory '${others}'`
    : "This folder is not in a git repository, so there is nothing to save sessions for.";
}
