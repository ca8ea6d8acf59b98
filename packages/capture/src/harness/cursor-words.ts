import { recordsOf, textOf } from "./json.ts";

/** What Cursor adds to a person's words: names of several words, or the time. */
const ADDED = /^<(timestamp|[a-z]+(?:_[a-z]+)+)>[\s\S]*?<\/\1>\s*/gm;
/** Stands where the agent's reasoning was. */
const HIDDEN = /^\[REDACTED\]$/gm;

const TIME =
  /<timestamp>[A-Z][a-z]+, ([A-Z][a-z]{2} \d{1,2}, \d{4}), (\d{1,2}:\d\d [AP]M) \(UTC(?:([+-])(\d{1,2})(?::?(\d\d))?)?\)<\/timestamp>/;
const MINUTE_MS = 60_000;

export function personsWords(content: unknown): string {
  const text = textsIn(content);
  const start = text.indexOf("<user_query>");
  const end = text.lastIndexOf("</user_query>");
  const isMarked = start !== -1 && end > start;
  const words = isMarked ? text.slice(start + "<user_query>".length, end) : text.replace(ADDED, "");
  const hasImage = recordsOf(content).some(({ type }) => type === "image");
  return words.trim() || (hasImage ? "(image)" : "");
}

export function agentsWords(content: unknown): string {
  return textsIn(content).replace(HIDDEN, "").trim();
}

/** When a prompt was sent, to the minute. */
export function sentAt(content: unknown): number | undefined {
  const [, day, time, sign, hours = "0", minutes = "0"] = TIME.exec(textsIn(content)) ?? [];
  if (!day) return undefined;
  const offset = (Number(hours) * 60 + Number(minutes)) * (sign === "-" ? -1 : 1);
  return Date.parse(`${day} ${time} UTC`) - offset * MINUTE_MS;
}

function textsIn(content: unknown): string {
  if (typeof content === "string") return content;
  return recordsOf(content)
    .flatMap(({ type, text }) => (type === "text" ? (textOf(text) ?? []) : []))
    .join("\n");
}
