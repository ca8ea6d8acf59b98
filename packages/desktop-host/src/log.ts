/** One line for whoever started the app in a terminal. Nothing on the screen tells of it. */
export function log(line: string): void {
  console.error(`[desktop] ${line}`);
}
