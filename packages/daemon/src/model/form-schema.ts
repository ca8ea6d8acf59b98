import { z } from "zod";

/** A form as models and agents take it: Claude Code refuses one that names its dialect. */
export function formSchema(form: z.ZodType): object {
  const { $schema, ...schema } = z.toJSONSchema(form);
  return schema;
}
