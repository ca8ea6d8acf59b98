import { stripVTControlCharacters } from "node:util";

/** Control characters, but for the ends of lines and tabs, and those that turn the order of words. */
const CONTROLS = /[^\P{Cc}\n\t]|[\u202a-\u202e\u2066-\u2069]/gu;

/**
 * Text that a terminal only shows. Transcripts, commits and names come from others: their control
 * sequences could set the clipboard, hide lines or answer for the person.
 */
export function printable(text: string): string {
  return stripVTControlCharacters(text).replace(CONTROLS, "");
}

/** JSON that a terminal only shows. Its value stays the same, since JSON can spell out control characters. */
export function printableJson(json: string): string {
  return json.replace(CONTROLS, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`);
}
