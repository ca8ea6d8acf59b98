import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import type { TargetOption } from "./targets.ts";

export interface RepositoryOption {
  /** "owner/name", or the name as given when it is no repository's. */
  fullName: string;
  /** A run there can use it. */
  available: boolean;
  detail?: string;
}

export interface RepositoryRank {
  /** Best first. */
  likely?: readonly string[];
  /** The workspace's demo repositories, which come last. */
  samples?: readonly string[];
}

/** The repositories that a place can run in, then the others that are known. */
export function repositoryOptions(
  known: readonly string[],
  target: TargetOption | undefined,
  { likely = [], samples = [] }: RepositoryRank = {},
): RepositoryOption[] {
  const machine = target?.kind === "runtime" ? target : undefined;
  const checkouts = machine?.runtime?.repositories ?? [];
  const checkedOut = new Set(checkouts.map(keyOf));
  const demos = new Set(samples.map(keyOf));
  const places = new Map(likely.map((name, place) => [keyOf(name), place]));

  const names = new Map<string, string>();
  for (const name of [...checkouts, ...known]) {
    const key = keyOf(name);
    if (!names.has(key)) names.set(key, repositoryIdentity(name)?.fullName ?? name);
  }
  const rankOf = (key: string) => places.get(key) ?? likely.length + (demos.has(key) ? 1 : 0);
  const optionOf = (key: string, fullName: string): RepositoryOption => {
    if (!machine) {
      return { fullName, available: true, detail: demos.has(key) ? "Demo repository" : undefined };
    }
    const available = checkedOut.has(key);
    const detail = `${available ? "Checked out" : "Not checked out"} on ${machine.name}`;
    return { fullName, available, detail };
  };
  return [...names]
    .map(([key, name]) => ({ option: optionOf(key, name), rank: rankOf(key) }))
    .toSorted(
      (one, other) =>
        Number(other.option.available) - Number(one.option.available) ||
        one.rank - other.rank ||
        one.option.fullName.localeCompare(other.option.fullName),
    )
    .map(({ option }) => option);
}

/** The option with a name, whatever its letter case. */
export const repositoryNamed = (options: readonly RepositoryOption[], name: string | undefined) =>
  options.find(({ fullName }) => fullName.toLowerCase() === name?.toLowerCase());

const keyOf = (name: string) => repositoryIdentity(name)?.key ?? name.toLowerCase();
