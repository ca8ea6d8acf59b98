import { readArguments } from "../arguments.ts";
import { answer, type Command } from "../command.ts";

export const searchTeammates: Command = async (surroundings) => {
  const form = { verb: "memory teammates", values: ["what to look for"], isFreeText: true };
  readArguments(surroundings.args, form);
  answer(surroundings, { hits: [] }, ["No teammate has shared a memory about that."]);
};
