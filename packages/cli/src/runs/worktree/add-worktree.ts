import { setTimeout as sleep } from "node:timers/promises";
import { git, gitText } from "@quillmere/computer/git/git.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import type { RunRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import { clearWay } from "./clear-way.ts";
import type { WorktreePlace } from "./place.ts";

const MOST_TRIES = 4;
const RETRY_MS = 250;

/** What a run says about where its work begins. */
export type WorktreeRequest = Pick<RunRequestedPayload, "repository" | "resume">;

/** Adds a worktree, without files yet. Answers whether its branch is new, too. */
export async function addWorktree(
  place: WorktreePlace,
  request: WorktreeRequest,
  repository: GitOptions,
): Promise<boolean> {
  const { folder, branch } = place;
  for (let tries = 1; ; tries += 1) {
    await clearWay(place, repository);
    const isNew = !(await commitAt(`refs/heads/${branch}`, repository));
    const how = isNew
      ? ["-b", branch, folder, await startingPoint(request, repository)]
      : [folder, branch];
    try {
      await git(repository, "worktree", "add", "--quiet", "--no-checkout", ...how);
      return isNew;
    } catch (error) {
      // Git fails when it meets a worktree that another run is just making.
      if (tries === MOST_TRIES) throw error;
      await sleep(tries * RETRY_MS);
    }
  }
}

/**
 * The commit that the work begins at: the asked branch's, else the default branch's. A session that goes on
 * does so without the branch of before, where that is gone.
 */
async function startingPoint(
  { repository: { ref }, resume }: WorktreeRequest,
  repository: GitOptions,
): Promise<string> {
  const asked = ref && (await branchCommit(ref, repository));
  if (asked) return asked;
  if (ref && !resume) throw new Error(`the branch ${ref} is not on this computer.`);
  const remoteHead = ["symbolic-ref", "--quiet", "--short", "refs/remotes/origin/HEAD"];
  const usual = (await gitText(repository, ...remoteHead))?.slice("origin/".length);
  const commit = await branchCommit(usual ?? "HEAD", repository);
  if (commit) return commit;
  throw new Error(
    usual
      ? `the branch ${usual} is not on this computer.`
      : "the repository has no commit yet to begin at.",
  );
}

/** What the person has not pushed yet belongs to a branch too. */
async function branchCommit(name: string, repository: GitOptions): Promise<string | undefined> {
  return (await commitAt(name, repository)) ?? (await commitAt(`origin/${name}`, repository));
}

function commitAt(name: string, repository: GitOptions): Promise<string | undefined> {
  return gitText(repository, "rev-parse", "--verify", "--quiet", `${name}^{commit}`);
}
