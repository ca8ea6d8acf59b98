import type { EnabledRepository } from "@quillmere/api-client/enabled-repositories.ts";
import { homeFolder } from "@quillmere/computer/environment.ts";
import { realPath } from "@quillmere/computer/files/path-within.ts";
import { findGitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import { checkoutsOf } from "@quillmere/computer/git/worktrees.ts";
import { repositoryKey } from "@quillmere/schema/repository.ts";
import type { WhyTarget } from "@quillmere/schema/why.ts";
import type { Surroundings } from "../command.ts";
import { assertGit, worktreeTop } from "../repository-here.ts";
import { savedRepositories } from "../saved-repositories.ts";
import { commitNamed, commitsAtHost, commitsOf, newLine, type TargetCommits } from "./commits.ts";
import { notFoundSentence, unsavedSentence } from "./not-found.ts";
import { namedFolder, namedRepository, whyTarget } from "./target.ts";

const SHA = /^[0-9a-f]{7,40}$/i;

interface FoundTarget {
  root: string;
  target: WhyTarget;
  found: TargetCommits;
}

/** The repository that the person means, when it is saved; else the first saved one that knows the target. */
export async function findRepository(
  text: string,
  { env, cwd }: Surroundings,
): Promise<FoundTarget> {
  const enabled = savedRepositories(env);
  const place = namedFolder(text, cwd) ?? cwd;
  const here = await findGitCheckoutRoot(place);
  const around = enabled.filter(({ root }) => root === here);
  const address = namedRepository(text);
  // Programs ask from the home folder, which some people keep in git.
  const unsaved = around.length === 0 && here !== realPath(homeFolder(env)) ? here : undefined;
  // A linked worktree has commits and files of its own.
  const top = await worktreeTop({ folder: place, env });
  // "HEAD" means the commit there: that of no saved repository elsewhere, nor of a bare one's worktree.
  const isElsewhere = around.length === 0 || !top;
  const commitThere = isElsewhere && (await commitNamed(text.trim(), { folder: place, env }));
  // A line, a number or a name is another one elsewhere; only a commit is the same.
  if (unsaved && !address && !commitThere && !SHA.test(text.trim())) {
    throw new Error(unsavedSentence(unsaved));
  }
  const possible = address ? called(address, enabled) : around.length > 0 ? around : enabled;
  const targets = possible.flatMap(({ root }) => {
    const isHere = root === here;
    const folders = isHere && top ? [top] : checkoutsOf(root);
    // The worktrees of a bare repository may be gone: it knows its commits all the same.
    return (folders.length > 0 ? folders : [root]).map((folder) => {
      return {
        root,
        folder,
        target: whyTarget(commitThere || text, folder, isHere ? cwd : folder),
      };
    });
  });
  for (const find of [commitsOf, newLine, commitsAtHost]) {
    // All at once: several git hosts that are silent take no longer than one.
    const answers = targets.map(async ({ root, folder, target }) => {
      const found = await find(target, { folder, env });
      return found ? [{ root, target, found }] : [];
    });
    const [first] = (await Promise.all(answers)).flat();
    if (first) return first;
  }
  await assertGit(env);
  throw new Error(notFoundSentence(text, { targets, unsaved }));
}

/** The repository that an address names. Without it, a person's fork: it has another owner. */
function called(address: string, enabled: EnabledRepository[]): EnabledRepository[] {
  const named = enabled.filter(({ repository = "" }) => {
    return repositoryKey(repository) === repositoryKey(address);
  });
  if (named.length > 0) return named;
  const nameOf = (fullName: string) => repositoryKey(fullName).split("/")[1];
  return enabled.filter(({ repository = "" }) => nameOf(repository) === nameOf(address));
}
