import { z } from "zod";

interface Made {
  /** What a field of this name holds, wherever it stands. */
  named?: Readonly<Record<string, unknown>>;
  /** Texts, of which each place gets the first that it takes. */
  words: readonly string[];
  /** With every field that may be left out. */
  isWhole?: boolean;
}

/** For tests: something that a schema takes, as far as its fields tell. */
export function madeInput(schema: z.ZodType, made: Made): unknown {
  return madeFor(z.toJSONSchema(schema, { io: "input", unrepresentable: "any" }), made);
}

function madeFor(schema: z.core.JSONSchema.BaseSchema, made: Made): unknown {
  const { properties = {}, required = [], anyOf, oneOf, items, minItems = 1 } = schema;
  const [choice] = anyOf ?? oneOf ?? [];
  if (choice) return madeFor(choice, made);
  if ("const" in schema) return schema.const;
  if (schema.enum) return schema.enum[0];
  switch ([schema.type].flat()[0]) {
    case "object":
      return Object.fromEntries(
        Object.entries(properties)
          .filter(([name]) => made.isWhole || required.includes(name))
          .map(([name, field]) => [name, made.named?.[name] ?? madeFor(Object(field), made)]),
      );
    case "array":
      return Array.from({ length: Math.max(1, minItems) }, () => madeFor(Object(items), made));
    case "string":
      return made.words.find((word) => takes(schema, word)) ?? "";
    case "boolean":
      return true;
    default:
      return schema.minimum ?? 1;
  }
}

function takes(
  { pattern, format, maxLength }: z.core.JSONSchema.BaseSchema,
  word: string,
): boolean {
  if (maxLength !== undefined && word.length > maxLength) return false;
  if (format === "uri") return URL.canParse(word);
  return !pattern || new RegExp(pattern).test(word);
}
