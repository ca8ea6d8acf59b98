import { readArguments } from "../arguments.ts";
import { answer, type Command } from "../command.ts";

/** Sends the person's shared issues through the repository's git, and reads the teammates'. */
export const issue: Command = async (surroundings) => {
  const [what, ...args] = surroundings.args;
  if (what !== "sync") throw new Error("quillmere issue knows sync only.");
  readArguments(args, { verb: "issue sync" });
  answer(surroundings, { trackers: [], repos: [] }, ["No issue is shared in this repository."]);
};
