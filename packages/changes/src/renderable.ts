/** A longer line is minified or generated code, which nobody reads as a diff. */
const MAX_LINE_LENGTH = 5000;

/** Content that is said to be binary and not drawn: it holds a NUL, or a line that is too long. */
export function isUnrenderable(text: string): boolean {
  if (text.includes("\0")) return true;
  let start = 0;
  while (text.length - start > MAX_LINE_LENGTH) {
    const end = text.indexOf("\n", start);
    if (end < 0 || end - start > MAX_LINE_LENGTH) return true;
    start = end + 1;
  }
  return false;
}
