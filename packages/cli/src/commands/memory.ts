import { unknownWord } from "../arguments.ts";
import type { Command, Surroundings } from "../command.ts";
import { addKey, listKeys, newKey, showKey, useKey } from "../git-share/key-commands.ts";
import { searchTeammates } from "../git-share/search-teammates.ts";
import { shareMarked } from "../git-share/share-memories.ts";

const KEY_VERBS: Readonly<Record<string, Command>> = {
  add: addKey,
  list: listKeys,
  new: newKey,
  show: showKey,
  use: useKey,
};

/** Team keys, and what teammates remember. */
export const memory: Command = async (surroundings) => {
  const [what, verb, ...args] = surroundings.args;
  if (what === "teammates") return searchTeammates(withArgs(surroundings, 1));
  if (what === "share") return shareMarked(withArgs(surroundings, 1));
  if (what !== "key") throw unknownWord("memory", what);
  const run = verb !== undefined && Object.hasOwn(KEY_VERBS, verb) ? KEY_VERBS[verb] : undefined;
  if (!run) throw unknownWord("memory key", verb);
  return run({ ...surroundings, args });
};

function withArgs(surroundings: Surroundings, from: number): Surroundings {
  return { ...surroundings, args: surroundings.args.slice(from) };
}
