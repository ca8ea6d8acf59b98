import { z } from "zod";
import { mutation } from "./procedure.ts";

/** A tool's refusal is an answer, not a failure. */
export type ToolAnswer =
  { ok: true; output: Record<string, unknown> } | { ok: false; error: { message: string } };

export const toolProcedures = {
  /** "list_issues", "remember" or "forget", each with an input of its own. */
  "tools.invoke": mutation(
    z.object({ name: z.string().min(1).max(100), input: z.unknown().optional() }),
  ).answers<ToolAnswer>(),
};
