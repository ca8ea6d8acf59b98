import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { syncIssues } from "@quillmere/daemon/git-share/sync-issues.ts";
import { plural } from "@quillmere/schema/words.ts";
import { readArguments, unknownWord } from "../arguments.ts";
import { answer, type Command } from "../command.ts";
import { openLocal } from "../local-calls.ts";
import { repositoryHere } from "../repository-here.ts";

/** Sends the person's shared issues through the repository's git, and reads the teammates'. */
export const issue: Command = async (surroundings) => {
  const { env } = surroundings;
  const [what, ...args] = surroundings.args;
  if (what !== "sync") throw unknownWord("issue", what);
  readArguments(args, { verb: "issue sync" });
  const root = await repositoryHere(surroundings);
  const isEnabled = readEnabledRoots(env).includes(root);
  const openStore = async (orgId: string | null) => (await openLocal(env)).machine(orgId);
  const sync = isEnabled ? await syncIssues({ root, env }, openStore) : undefined;
  if (!sync) {
    answer(surroundings, { trackers: [], repos: [] }, ["No issue is shared in this repository."]);
    return;
  }
  const { blocked, ...repo } = sync;
  const { shown, retired, inserted, problems } = repo;
  const news = `${plural(shown.length, "issue")} came in, ${retired.length} went, ${plural(inserted, "change")} in all.`;
  const sentences = [news, ...(blocked ? [blocked] : []), ...problems];
  answer(surroundings, { trackers: [], repos: [repo], ...(blocked && { blocked }) }, sentences);
};
