import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { teamKeyOf } from "./repository-key.ts";
import { type SharedRepository, treeOf } from "./shared-tree.ts";
import { agreedKey } from "./sharing-answers.ts";
import type { TeamKey } from "./team-key.ts";

/**
 * Whether the person can seal what they share with the key that the repository uses, called `name`.
 * `before` is the key that their shared sessions are sealed with until they change to that one.
 */
export type SealingKey =
  | { kind: "usable"; key: TeamKey }
  /** Nobody shares here yet, so there is no key. */
  | { kind: "none" }
  /** The key is not on this computer. */
  | { kind: "missing"; name: string; before: string | undefined }
  /** The key took the place of another one, and the person has not agreed: others may have it. */
  | { kind: "unagreed"; name: string; before: string };

export async function sealingKey(repository: SharedRepository): Promise<SealingKey> {
  const known = await teamKeyOf(repository);
  if (!known) return { kind: "none" };
  const { name, key } = known;
  const before = await keyToLeave(repository, name);
  if (!key) return { kind: "missing", name, before };
  return before ? { kind: "unagreed", name, before } : { kind: "usable", key };
}

/** The key that the person would leave for this one; none when they share with it or agreed to it. */
export async function keyToLeave(
  repository: SharedRepository,
  name: string,
): Promise<string | undefined> {
  const { root, env } = repository;
  const owner = readDeviceConfig(env)?.identity.principalId;
  const tree = owner ? await treeOf(repository, "sessions", owner) : undefined;
  const before = tree?.keyId;
  return before === name || agreedKey(root, env) === name ? undefined : before;
}
