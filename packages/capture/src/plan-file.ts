import { readableText } from "@quillmere/computer/files/regular-file.ts";
import type { MessageFact } from "./harness/fact.ts";
import { recordOf } from "./harness/json.ts";

/** Some agents keep a plan in a file, and the call that asks for it only names the file. */
export function withPlan(fact: MessageFact): MessageFact {
  const { plan: named, blocks } = fact;
  const plan = named && readableText(named.file);
  if (!plan) return fact;
  return {
    ...fact,
    blocks: blocks.map((block) =>
      block.kind === "tool_use" && block.toolUseId === named.toolUseId
        ? { ...block, input: { ...recordOf(block.input), plan } }
        : block,
    ),
  };
}
