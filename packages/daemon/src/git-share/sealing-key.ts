import { agreedKey } from "@quillmere/api-client/sharing-answers.ts";
import { teamOfKey } from "./key-teams.ts";
import { ownTrees } from "./own-trees.ts";
import { teamKeyOf } from "./repository-key.ts";
import type { SharedRepository } from "./shared-tree.ts";
import { teamOfRepository } from "./shared-workspaces.ts";
import type { TeamKey } from "./team-key.ts";

/**
 * Whether the person can seal what they share with a team with the key that it uses, called `name`.
 * `before` is the key that their shared sessions are sealed with until they change to that one.
 */
export type SealingKey =
  | { kind: "usable"; key: TeamKey }
  /** Nobody shares with the team here yet, so there is no key. */
  | { kind: "none" }
  /** The key is not on this computer. */
  | { kind: "missing"; name: string; before: string | undefined }
  /** The key took the place of another one, and the person has not agreed: others may have it. */
  | { kind: "unagreed"; name: string; before: string };

export async function sealingKey(
  repository: SharedRepository,
  team = teamOfRepository(repository.root, repository.env),
): Promise<SealingKey> {
  const known = await teamKeyOf(repository, team);
  if (!known) return { kind: "none" };
  const { name, key } = known;
  const before = await keyToLeave(repository, name, team);
  if (!key) return { kind: "missing", name, before };
  return before ? { kind: "unagreed", name, before } : { kind: "usable", key };
}

/**
 * The key that the person would leave for this one; none when they share with it or agreed to it. One
 * that others than the team have is left at once.
 */
export async function keyToLeave(
  repository: SharedRepository,
  name: string,
  team = teamOfRepository(repository.root, repository.env),
): Promise<string | undefined> {
  const { root, env } = repository;
  const { previous } = await ownTrees(repository, "sessions", team);
  const before = previous?.keyId;
  if (before === undefined || before === name || agreedKey(root, env) === name) return undefined;
  return (await teamOfKey(before, repository)) === team ? before : undefined;
}
