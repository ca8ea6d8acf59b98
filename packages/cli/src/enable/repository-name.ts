import {
  changeEnabledRepositories,
  readEnabledRepositories,
} from "@quillmere/api-client/enabled-repositories.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";

/** "owner/name", after its `origin`. */
export async function repositoryNameOf(
  root: string,
  env: Environment,
): Promise<string | undefined> {
  const remote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
  return repositoryIdentity(remote)?.fullName;
}

/** Notes the names of repositories that got their `origin` only after they were enabled. */
export async function noteNewNames(env: Environment): Promise<void> {
  for (const { root, repository: known } of readEnabledRepositories(env)) {
    const repository = known ?? (await repositoryNameOf(root, env));
    if (known || !repository) continue;
    changeEnabledRepositories(env, (list) =>
      list.map((one) => (one.root === root ? { ...one, repository } : one)),
    );
  }
}
