import { hash } from "node:crypto";
import { gitText } from "@quillmere/capture/git.ts";
import { policyRepoKey } from "@quillmere/schema/team-policy.ts";
import { repositoryKeyName } from "./repository-config.ts";
import { SharedSessionsIndex } from "./shared-sessions.ts";
import { readSealed, type SharedRepository, sharedTrees } from "./shared-tree.ts";
import { readTeamKey, type TeamKey } from "./team-key.ts";

/** Which team key a repository uses, and whether this computer has it. */
export interface RepositoryKey {
  name: string;
  key: TeamKey | undefined;
}

/** The one that its people agreed on, else the one that somebody has shared with already. */
export async function repositoryKey(
  repository: SharedRepository,
): Promise<RepositoryKey | undefined> {
  const agreed = repositoryKeyName(repository.root);
  const used =
    agreed ?? (await sharedTrees(repository, "sessions")).find(({ keyId }) => keyId)?.keyId;
  return used === undefined ? undefined : { name: used, key: readTeamKey(used, repository.env) };
}

/** The same on every computer, however its remote is spelled there. */
export async function repositoryName({ root, env }: SharedRepository): Promise<string> {
  const remote = (await gitText({ folder: root, env }, "remote", "get-url", "origin")) ?? "";
  return policyRepoKey(remote) ?? hash("sha256", remote);
}

/**
 * Whether somebody who has the key shares with it here. A name alone says nothing, and neither does
 * what was copied from another repository: whoever can push can put both here.
 */
export async function isUsedIn(repository: SharedRepository, key: TeamKey): Promise<boolean> {
  const name = await repositoryName(repository);
  for (const tree of await sharedTrees(repository, "sessions")) {
    if (tree.keyId !== key.name) continue;
    const index = await readSealed(repository, tree, "index", key).catch(() => undefined);
    if (SharedSessionsIndex.safeParse(index).data?.repository === name) return true;
  }
  return false;
}
