import { hasRelay } from "../team/team-policies.ts";
import { repositoryKeyName } from "./repository-config.ts";
import type { SharedRepository } from "./shared-tree.ts";

/**
 * How a team's key comes to this computer, as a sentence. It leaves the key's name out: anybody who can push
 * can write one down.
 */
export function wayOfKey(
  name: string | undefined,
  team: string | undefined,
  { root, env }: SharedRepository,
): string {
  const travels = team !== undefined && hasRelay(team, env) && name !== repositoryKeyName(root);
  return travels
    ? "It comes by itself once a teammate's computer that has it is online."
    : "Ask a teammate for it and add it.";
}
