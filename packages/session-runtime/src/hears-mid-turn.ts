import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import { type HarnessTable, rowOfHarness } from "@quillmere/schema/harnesses.ts";

/** In a run of ours some take up nothing before their turn is over. */
const HEARS_MID_TURN: HarnessTable<boolean> = {
  "claude-code": true,
  quillmere: true,
  codex: true,
  opencode: false,
  gemini: false,
  cursor: false,
};

/** Whether an agent that we run takes up what people say while it works, given its id or stamp. */
export function hearsMidTurn(agent: string | null | undefined): boolean {
  return rowOfHarness(HEARS_MID_TURN, harnessOfAgent(agent)) ?? true;
}
