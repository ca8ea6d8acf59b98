import { stripVTControlCharacters } from "node:util";

/** Control characters, but for the ends of lines and tabs. */
const CONTROLS = /[^\P{Cc}\n\t]/gu;

/**
 * Text that a terminal only shows. Transcripts, commits and names come from others: their control
 * sequences could set the clipboard, hide lines or answer for the person.
 */
export function printable(text: string): string {
  return stripVTControlCharacters(text).replace(CONTROLS, "");
}
