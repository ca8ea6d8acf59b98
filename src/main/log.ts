import { printable } from "@quillmere/computer/printable.ts";

/** One line for whoever started the app, on standard output. Never holds a secret. */
export function say(line: string): void {
  console.log(printable(line));
}

/** The same for what went wrong, on standard error. */
export function complain(line: string): void {
  console.error(printable(line));
}
