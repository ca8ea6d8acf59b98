/** One line for whoever started the app, on standard output. Never holds a secret. */
export function say(line: string): void {
  console.log(line);
}

/** The same for what went wrong, on standard error. */
export function complain(line: string): void {
  console.error(line);
}
