import { redacted, redactedDeep } from "@quillmere/schema/redact.ts";
import { markedText } from "@quillmere/schema/visible-text.ts";

const MOST_DETAIL = 8_000;
const MOST_PLAN = 40_000;
/** Room for the words that say how much is missing. */
const NOTE_LENGTH = 60;

/** Words of an agent as people read them. */
export function shownWords(text: string, most?: number): string {
  return markedText(redacted(text)).slice(0, most);
}

/** The command or the file that people are asked to allow. */
export function shownDetail(text: string): string {
  return shownText(text, MOST_DETAIL);
}

export function shownPlan(plan: string): string {
  return shownText(plan, MOST_PLAN);
}

/** All that a tool is given. A field that is not shown may be the one that does the harm. */
export function shownInput(input: Readonly<Record<string, unknown>>): string | undefined {
  const fields = Object.entries(redactedDeep(input));
  const [first] = fields;
  if (fields.length === 1 && typeof first?.[1] === "string") return shownDetail(first[1]);
  const lines = fields.map(([name, value]) => `${name}: ${setIn(value)}`);
  return lines.length > 0 ? shownDetail(lines.join("\n")) : undefined;
}

/** No line of a value can pass for another field. */
function setIn(value: unknown): string {
  const words = typeof value === "string" ? value : JSON.stringify(value, null, 2);
  return words.replaceAll("\n", "\n  ");
}

/** What is too long loses its middle: its end would be the place to hide something. */
function shownText(text: string, most: number): string {
  const safe = markedText(redacted(text));
  if (safe.length <= most) return safe;
  const half = Math.floor((most - NOTE_LENGTH) / 2);
  const left = (safe.length - 2 * half).toLocaleString("en");
  return `${safe.slice(0, half)}\n[… ${left} characters left out …]\n${safe.slice(-half)}`;
}
