import type { EnabledRepository } from "@quillmere/api-client/enabled-repositories.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { localRepositoryWorkspaces } from "@quillmere/api-client/local-routes.ts";
import {
  readLocalWorkspaces,
  type WorkspaceMember,
} from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { findGitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import { type SharedSessionOf, teammatesIn } from "@quillmere/daemon/git-share/read-teammates.ts";
import { heldKeyNames } from "@quillmere/daemon/git-share/team-key.ts";
import { repositoryKey, sanitizeRemoteUrl } from "@quillmere/schema/repository.ts";
import type { WhyAnswer, WhySession } from "@quillmere/schema/why.ts";
import type { Surroundings } from "../command.ts";
import { openLocal } from "../local-calls.ts";
import { assertGit } from "../repository-here.ts";
import { savedRepositories } from "../saved-repositories.ts";
import {
  type Commit,
  commitNamed,
  commitsAtHost,
  commitsOf,
  type TargetCommits,
} from "./commits.ts";
import { notFoundSentence } from "./not-found.ts";
import { sessionsBehind } from "./sessions-behind.ts";
import { namedRepository, whyTarget } from "./target.ts";

/** A session behind a commit. */
export interface FoundSession extends WhySession {
  /** The Local workspace that has it; null is Personal. */
  workspace: string | null;
}

export interface FoundAnswer extends WhyAnswer {
  sessions: FoundSession[];
}

/** Finds the sessions behind a commit, a line or a pull request. */
export async function whyAnswer(text: string, place: Surroundings): Promise<FoundAnswer> {
  const { env } = place;
  const { root, target, found } = await findRepository(text, place);
  const { commits, lineText, prTitle } = found;
  const own = await ownSessions(root, found, env);
  const { sessions: shared, note } = await teammatesSessions(root, commits, own, env);
  const sessions = inOrder([...own, ...shared], commits);
  const remote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
  const repo = sanitizeRemoteUrl(remote)?.slice("https://".length);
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
      ...(isUnknown && { noHook: "No saved session is linked to this commit." }),
      sessions: {},
    },
    ...(note && { teammatesNote: note }),
  };
}

/** The repository around the folder, when it is saved; else the first saved one that knows the target. */
async function findRepository(text: string, { env, cwd }: Surroundings) {
  const enabled = savedRepositories(env);
  const here = await findGitCheckoutRoot(cwd);
  const around = enabled.filter(({ root }) => root === here);
  const address = namedRepository(text);
  const possible = address ? called(address, enabled) : around.length > 0 ? around : enabled;
  // A linked worktree has commits and files of its own.
  const top = await gitText({ folder: cwd, env }, "rev-parse", "--show-toplevel");
  // From a repository that is not saved, "HEAD" means the commit there, and that of no saved one.
  const isElsewhere = around.length === 0;
  const commitThere = isElsewhere && (await commitNamed(text.trim(), { folder: cwd, env }));
  const targets = possible.map(({ root }) => {
    const folder = (root === here && top) || root;
    const target = whyTarget(commitThere || text, folder, root === here ? cwd : folder);
    return { root, folder, target };
  });
  for (const find of [commitsOf, commitsAtHost]) {
    // All at once: several git hosts that are silent take no longer than one.
    const answers = targets.map(async ({ root, folder, target }) => {
      const found = await find(target, { folder, env });
      return found ? [{ root, target, found }] : [];
    });
    const [first] = (await Promise.all(answers)).flat();
    if (first) return first;
  }
  await assertGit(env);
  throw new Error(notFoundSentence(text, targets));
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

async function ownSessions(
  root: string,
  { commits, line }: TargetCommits,
  env: Environment,
): Promise<FoundSession[]> {
  if (!readDeviceConfig(env) || commits.length === 0) return [];
  const local = await openLocal(env);
  const stores = workspacesFor(root, env).map((workspace) => ({
    workspace,
    calls: local.machine(workspace),
  }));
  const shas = commits.map(({ sha }) => sha);
  const links = await sessionsBehind(shas, { root, env, line, stores });
  return links.map(({ sha, workspace, sessionId, title, agent, committedAt }) => {
    const facts = { sessionId, title, agent, committedAt, workspace };
    return { ...facts, state: "yours", atCommit: sha };
  });
}

/** Those that the repository saves to now, then the others: it may have saved there before. */
function workspacesFor(root: string, env: Environment): WorkspaceMember[] {
  const all = readLocalWorkspaces(env).teams.map(({ orgId }) => orgId);
  return [...new Set([...localRepositoryWorkspaces(root, env), ...all, null])];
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
      return [{ ...facts, workspace: null, state: "teammate" as const, atCommit: commit.sha }];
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
