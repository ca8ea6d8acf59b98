import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { isForPerson } from "@quillmere/daemon/git-share/list-readers.ts";
import { openingKey } from "@quillmere/daemon/git-share/read-teammates.ts";
import { repositoryName } from "@quillmere/daemon/git-share/repository-name.ts";
import { readIndex } from "@quillmere/daemon/git-share/shared-memories.ts";
import { fetchShared, openedIndex, sharedTrees } from "@quillmere/daemon/git-share/shared-tree.ts";
import { publisherOf } from "@quillmere/daemon/git-share/signed-lists.ts";
import type { TeammateMemoryHit } from "@quillmere/schema/bridge/teammates.ts";
import { relevance, tellingWords } from "@quillmere/schema/relevance.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { messageOf, sentenceOf } from "@quillmere/schema/words.ts";
import { readArguments } from "../arguments.ts";
import { answer, type Command } from "../command.ts";

/** What teammates shared of their memories in the repositories of this computer, the best first. */
export const searchTeammates: Command = async (surroundings) => {
  const { env, args, note } = surroundings;
  const form = { verb: "memory teammates", values: ["what to look for"], isFreeText: true };
  // People type several words without quotes.
  const words = args.length > 0 ? [args.join(" ")] : [];
  const asked = tellingWords(readArguments(words, form).values.join(" "));
  let isWhole = true;
  const onProblem = (line: string) => {
    isWhole = false;
    note(line);
  };
  const lists = readEnabledRoots(env).map((root) => memoriesIn(root, env, onProblem));
  const found = new Map<string, { hit: TeammateMemoryHit; score: number }>();
  for (const hit of (await Promise.all(lists)).flat()) {
    const score = relevance(asked, hit.statement);
    if (score > 0) found.set(`${hit.owner} ${hit.cid}`, { hit, score });
  }
  const hits = [...found.values()].sort((a, b) => b.score - a.score).map(({ hit }) => hit);
  const sentences = hits.map(({ statement, by, repo }) => `${statement} (${by}, ${repo})`);
  const none = isWhole ? ["No teammate has shared a memory about that."] : [];
  answer(surroundings, { hits }, hits.length > 0 ? sentences : none);
};

/** What cannot be read is told beside the answer. */
async function memoriesIn(
  root: string,
  env: Environment,
  note: (line: string) => void,
): Promise<TeammateMemoryHit[]> {
  const remote = await gitText({ folder: root, env }, "remote", "get-url", "origin");
  if (!remote) return [];
  const repository = { root, env };
  const repo = repositoryIdentity(remote)?.fullName ?? root;
  await fetchShared(repository).catch((error: unknown) => note(`${repo}: ${sentenceOf(error)}`));
  const own = readDeviceConfig(env)?.identity.principalId;
  const name = await repositoryName(repository);
  const hits: TeammateMemoryHit[] = [];
  for (const tree of await sharedTrees(repository, "memory")) {
    if (tree.owner === own || !(await isForPerson(tree, repository))) continue;
    try {
      const index = await readIndex(repository, tree, openingKey(tree, repository));
      const publisher = await publisherOf(await openedIndex(repository, tree), tree, repository);
      if (!publisher || index.repository !== name) continue;
      const from = { by: publisher.name ?? "A teammate", owner: tree.owner, repo };
      for (const { id: _id, kind: _kind, ...memory } of index.memories) {
        hits.push({ ...memory, ...from });
      }
    } catch (error) {
      note(`${repo}: ${messageOf(error)}`);
    }
  }
  return hits;
}
