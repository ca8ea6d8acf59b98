import { z } from "zod";

const Block = z.discriminatedUnion("type", [
  z.object({ type: z.literal("text"), text: z.string() }),
  z.object({ type: z.literal("thinking"), thinking: z.string() }),
  z.object({
    type: z.literal("tool_use"),
    id: z.string(),
    name: z.string(),
    input: z.record(z.string(), z.unknown()),
  }),
  z.object({
    type: z.literal("tool_result"),
    tool_use_id: z.string(),
    content: z.string(),
    is_error: z.boolean(),
  }),
]);
export type Block = z.infer<typeof Block>;

const Message = z.object({ content: z.union([z.string(), z.array(Block)]) });

/** Where an agent writes its session down. It is told in Claude Code's words, whatever it plays. */
export interface SessionRecords {
  /** `more` is what stands beside the message: notes on a result, for one. */
  write(type: "user" | "assistant", message: object, more?: object): void;
  /** Words that came while the agent worked, and that it took up before its turn was over. */
  writeQueued(words: string): void;
}

/** A person's words are a text, all else are blocks. */
export function contentOf(message: object): string | Block[] {
  return Message.parse(message).content;
}
