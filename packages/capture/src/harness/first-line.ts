/** What a task without a description is called: the beginning of its text. */
export function firstLine(text: string): string {
  return text.trim().split("\n", 1)[0]?.slice(0, 100).trim() ?? "";
}
