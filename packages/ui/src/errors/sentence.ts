import { sentenceOf } from "@quillmere/schema/words.ts";

/** What the page host puts before the message of a call that failed in the background process. */
const WRAPPER = /^Error invoking remote method '[^']*': (?:[A-Za-z]*Error: )?/;

/** A failure's own sentence, without the bridge's wrapper; `fallback` when nothing is left. */
export function ipcSentence(failure: unknown, fallback = ""): string {
  const message = failure instanceof Error ? sentenceOf(failure) : failure;
  const words = typeof message === "string" ? message.replace(WRAPPER, "").trim() : "";
  return words || fallback;
}
