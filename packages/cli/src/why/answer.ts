import type { EnabledRepository } from "@quillmere/api-client/enabled-repositories.ts";
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import { realPath } from "@quillmere/computer/files/path-within.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { findGitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import { checkoutsOf } from "@quillmere/computer/git/worktrees.ts";
import { type SharedSessionOf, teammatesIn } from "@quillmere/daemon/git-share/read-teammates.ts";
import { heldKeyNames } from "@quillmere/daemon/git-share/team-key.ts";
import { repositoryKey, sanitizeRemoteUrl } from "@quillmere/schema/repository.ts";
import type { WhyAnswer, WhySession } from "@quillmere/schema/why.ts";
import type { Surroundings } from "../command.ts";
import { assertGit } from "../repository-here.ts";
import { savedRepositories } from "../saved-repositories.ts";
import {
  type Commit,
  commitNamed,
  commitsAtHost,
  commitsOf,
  newLine,
  type TargetCommits,
} from "./commits.ts";
import { notFoundSentence, unsavedSentence } from "./not-found.ts";
import { hostedStores, localStores, type SessionStore } from "./session-stores.ts";
import { type FoundLink, sessionsBehind } from "./sessions-behind.ts";
import { namedFolder, namedRepository, whyTarget } from "./target.ts";

const SHA = /^[0-9a-f]{7,40}$/i;
const NO_SESSION = "No saved session is linked to this commit.";
const AT_SERVICE = "This session is in your hosted workspace. Switch to it to open the session.";

/** A session behind a commit. */
export interface FoundSession extends WhySession {
  /** Who has it, unless a teammate shares it through git. */
  store?: SessionStore;
}

export interface FoundAnswer extends WhyAnswer {
  sessions: FoundSession[];
}

/** Finds the sessions behind a commit, a line or a pull request. */
export async function whyAnswer(text: string, place: Surroundings): Promise<FoundAnswer> {
  const { env } = place;
  const { root, target, found } = await findRepository(text, place);
  const { commits, lineText, prTitle } = found;
  const { sessions: own, problem } = await savedSessions(root, found, env);
  const { sessions: shared, note } = await teammatesSessions(root, commits, own, env);
  const sessions = inOrder([...own, ...shared], commits);
  const remote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
  const repo = sanitizeRemoteUrl(remote)?.slice("https://".length);
  const hosted = own.filter(({ store }) => store?.isHosted);
  const isUnknown = commits.some(({ sha }) => !sessions.some(({ atCommit }) => atCommit === sha));
  return {
    v: 1,
    root,
    target,
    ...(repo && { repo }),
    ...(prTitle && { prTitle }),
    lineText,
    commits: commits.map((commit) => ({
      ...commit,
      sessions: sessions
        .filter(({ atCommit }) => atCommit === commit.sha)
        .map(({ sessionId }) => sessionId),
    })),
    sessions,
    notes: {
      ...(isUnknown && {
        noHook: problem ? `Your hosted workspace could not be asked: ${problem}` : NO_SESSION,
      }),
      sessions: Object.fromEntries(hosted.map(({ sessionId }) => [sessionId, AT_SERVICE])),
    },
    ...(note && { teammatesNote: note }),
  };
}

/** The repository that the person means, when it is saved; else the first saved one that knows the target. */
async function findRepository(text: string, { env, cwd }: Surroundings) {
  const enabled = savedRepositories(env);
  const place = namedFolder(text, cwd) ?? cwd;
  const here = await findGitCheckoutRoot(place);
  const around = enabled.filter(({ root }) => root === here);
  const address = namedRepository(text);
  // Programs ask from the home folder, which some people keep in git.
  const unsaved = around.length === 0 && here !== realPath(homeFolder(env)) ? here : undefined;
  // From elsewhere "HEAD" means the commit there, and that of no saved repository.
  const commitThere =
    around.length === 0 && (await commitNamed(text.trim(), { folder: place, env }));
  // A line, a number or a name is another one elsewhere; only a commit is the same.
  if (unsaved && !address && !commitThere && !SHA.test(text.trim())) {
    throw new Error(unsavedSentence(unsaved));
  }
  const possible = address ? called(address, enabled) : around.length > 0 ? around : enabled;
  // A linked worktree has commits and files of its own.
  const top = await gitText({ folder: place, env }, "rev-parse", "--show-toplevel");
  const targets = possible.flatMap(({ root }) => {
    const isHere = root === here;
    return (isHere && top ? [top] : checkoutsOf(root)).map((folder) => {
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

/** Those of the workspaces that the repository saves to, or saved to before. */
async function savedSessions(
  root: string,
  { commits, line }: TargetCommits,
  env: Environment,
): Promise<{ sessions: FoundSession[]; problem?: string }> {
  if (commits.length === 0) return { sessions: [] };
  const { stores: hosted, problem } = await hostedStores(root, env);
  const stores = [...hosted, ...(await localStores(root, env))];
  const shas = commits.map(({ sha }) => sha);
  const links = await sessionsBehind(shas, { root, env, line, stores });
  return { sessions: await Promise.all(links.map(savedSession)), problem };
}

/** The app shows one backend at a time, and asks this computer: what is at the service opens there. */
async function savedSession(link: FoundLink): Promise<FoundSession> {
  const { sha: atCommit, store, sessionId, title, agent, committedAt } = link;
  const facts = { sessionId, title, agent, committedAt, store, atCommit };
  if (!store.isHosted) return { ...facts, state: "yours" };
  const head = await store.client.query("terminal.resolveSession", { idOrPrefix: sessionId });
  return { ...facts, state: "unpublished", by: head.startedBy };
}

/** Fetches from the remote only for a commit without a session, and with a key for what comes. */
async function teammatesSessions(
  root: string,
  commits: readonly Commit[],
  own: readonly FoundSession[],
  env: Environment,
): Promise<{ sessions: FoundSession[]; note?: string }> {
  const isExplained = (sessions: readonly FoundSession[]) =>
    commits.every(({ sha }) => [...own, ...sessions].some(({ atCommit }) => atCommit === sha));
  let shares = await teammatesIn(root, { env, fetch: false });
  let sessions = behind(commits, shares.sessions);
  if (!isExplained(sessions) && heldKeyNames(env).length > 0) {
    shares = await teammatesIn(root, { env, fetch: true });
    sessions = behind(commits, shares.sessions);
  }
  return { sessions, note: shares.error };
}

function behind(commits: readonly Commit[], shared: readonly SharedSessionOf[]): FoundSession[] {
  return shared.flatMap(({ sessionId, title, agent, by, owner, commits: links }) =>
    links.flatMap(({ sha, committedAt }) => {
      const commit = commits.find((one) => one.sha.startsWith(sha));
      if (!commit) return [];
      const facts = { sessionId, title, agent, by, owner, committedAt };
      return [{ ...facts, state: "teammate" as const, atCommit: commit.sha }];
    }),
  );
}

/** By commit, then by the time of the link: a session that comes later does not move the others. */
function inOrder(sessions: FoundSession[], commits: readonly Commit[]): FoundSession[] {
  const placeOf = ({ atCommit }: FoundSession) => commits.findIndex(({ sha }) => sha === atCommit);
  return sessions.toSorted(
    (one, other) =>
      placeOf(one) - placeOf(other) ||
      String(one.committedAt).localeCompare(String(other.committedAt)),
  );
}
