import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";

/** In a run of ours they take up nothing before their turn is over. */
const ONE_THING_AT_A_TIME = new Set(["gemini", "opencode", "cursor"]);

/** Whether an agent that we run takes up what people say while it works, given its id or stamp. */
export function hearsMidTurn(agent: string | null | undefined): boolean {
  return !ONE_THING_AT_A_TIME.has(harnessOfAgent(agent) ?? "");
}
