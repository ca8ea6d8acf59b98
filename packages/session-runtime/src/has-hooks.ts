import { harnessKey } from "@quillmere/schema/agent-stamp.ts";

/** Whether an agent in a person's own terminal can be handed messages, once its hooks are there. */
export function hasHooks(agent: string | null | undefined): boolean {
  return harnessKey(agent) === "claude-code";
}
