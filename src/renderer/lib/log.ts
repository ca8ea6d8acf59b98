/** One line in the window's console. Never holds a secret. */
export function warn(line: string): void {
  console.warn(line);
}
