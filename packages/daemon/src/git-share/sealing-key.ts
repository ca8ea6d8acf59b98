import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { repositoryKey } from "./repository-key.ts";
import { type SharedRepository, sharedTrees } from "./shared-tree.ts";
import { agreedKey } from "./sharing-answers.ts";
import type { TeamKey } from "./team-key.ts";

/** The key that seals what the person shares in a repository. */
export type SealingKey =
  | { kind: "usable"; key: TeamKey }
  /** Nobody shares here yet, so there is none. */
  | { kind: "none" }
  /** The repository uses one that is not on this computer. `before`: see below. */
  | { kind: "missing"; name: string; before: string | undefined }
  /**
   * It names another one than the person agreed to, which other people may have. What they share is
   * still sealed with the one `before`.
   */
  | { kind: "unagreed"; name: string; before: string };

export async function sealingKey(repository: SharedRepository): Promise<SealingKey> {
  const known = await repositoryKey(repository);
  if (!known) return { kind: "none" };
  const { name, key } = known;
  const before = await keyToLeave(repository, name);
  if (!key) return { kind: "missing", name, before };
  return before ? { kind: "unagreed", name, before } : { kind: "usable", key };
}

/** What the person's sessions are sealed with, when they have not agreed to this other key. */
export async function keyToLeave(
  repository: SharedRepository,
  name: string,
): Promise<string | undefined> {
  const { root, env } = repository;
  const owner = readDeviceConfig(env)?.identity.principalId;
  const trees = await sharedTrees(repository, "sessions");
  const before = trees.find((tree) => tree.owner === owner)?.keyId;
  return before === name || agreedKey(root, env) === name ? undefined : before;
}
