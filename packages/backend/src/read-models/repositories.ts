import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import type { ReadContext } from "../read-context.ts";
import { connectedRepositoryNames } from "./connected-repositories.ts";
import { machinesOf } from "./machines.ts";
import { talliesOf } from "./session-tallies.ts";

/** Repositories seen in sessions, by last use, then those of the person's machines and of GitHub. */
export function knownRepositories(context: ReadContext): { fullName: string }[] {
  const seen = talliesOf(context, "repository").keys();
  const here = machinesOf(context.sql, context.caller.principalId).flatMap(
    ({ repositories }) => repositories,
  );
  const names = new Map<string, string>();
  for (const name of [...seen, ...here, ...connectedRepositoryNames(context.sql)]) {
    const identity = repositoryIdentity(name);
    if (identity && !names.has(identity.key)) names.set(identity.key, identity.fullName);
  }
  return [...names.values()].map((fullName) => ({ fullName }));
}
