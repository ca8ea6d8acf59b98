import { parsed, recordOf, textOf } from "./json.ts";

/**
 * What a model's service answered in place of words, without its JSON:
 * `API Error: 529 {"type":"error","error":{"message":"Overloaded"}}` as "API Error: 529 Overloaded".
 */
export function readableError(text: string): string {
  return text.replace(/\{.*\}/s, (json) => {
    const message = textOf(recordOf(recordOf(parsed(json)).error).message);
    // Some services pass on the whole answer of another one as their message.
    return message ? readableError(message) : json;
  });
}
