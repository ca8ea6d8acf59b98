import { repositoryKeyName } from "./repository-config.ts";
import { type SharedRepository, sharedTrees } from "./shared-tree.ts";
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
