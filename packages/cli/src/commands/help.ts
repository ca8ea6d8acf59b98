import type { Command } from "../command.ts";

export const help: Command = async ({ print }) => {
  print("quillmere");
};
