import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { type IssueSync, syncIssues } from "@quillmere/daemon/git-share/sync-issues.ts";
import { plural } from "@quillmere/schema/words.ts";
import { readArguments, unknownWord } from "../arguments.ts";
import { answer, type Command } from "../command.ts";
import { failureSentence } from "../failure-sentence.ts";
import { type LocalCalls, openLocal } from "../local-calls.ts";
import { repositoryHere } from "../repository-here.ts";

/** Sends the person's shared issues through each repository's git, and reads the teammates'. */
export const issue: Command = async (surroundings) => {
  const { env } = surroundings;
  const [what, ...args] = surroundings.args;
  if (what !== "sync") throw unknownWord("issue", what);
  const { flags } = readArguments(args, { verb: "issue sync", flags: ["all"] });
  const here = flags.has("all") ? undefined : await repositoryHere(surroundings);
  let local: Promise<LocalCalls> | undefined;
  const openStore = async (orgId: string | null) => {
    local ??= openLocal(env);
    return (await local).machine(orgId);
  };
  const syncs: IssueSync[] = [];
  for (const root of readEnabledRoots(env)) {
    if (here !== undefined && here !== root) continue;
    const sync = syncIssues({ root, env }, openStore);
    // Of all repositories none holds up the next one.
    const settled = await (here ? sync : sync.catch((error) => failedSync(root, error)));
    if (settled) syncs.push(settled);
  }
  const repos = syncs.map(({ blocked: _blocked, ...repo }) => repo);
  const blocked = syncs.flatMap((sync) => sync.blocked ?? []).join(" ");
  const sentences = syncs.length > 0 ? syncs.flatMap(sentencesOf) : ["No issue is shared here."];
  answer(surroundings, { trackers: [], repos, ...(blocked && { blocked }) }, sentences);
};

function failedSync(root: string, error: unknown): IssueSync {
  const problems = [failureSentence(error)];
  return { repo: root, problems, inserted: 0, shown: [], retired: [] };
}

function sentencesOf({ repo, shown, retired, inserted, blocked, problems }: IssueSync): string[] {
  const news = `${plural(shown.length, "issue")} came in, ${retired.length} are gone, ${plural(inserted, "change")} in all.`;
  return [`${repo}: ${news}`, ...(blocked ? [blocked] : []), ...problems];
}
