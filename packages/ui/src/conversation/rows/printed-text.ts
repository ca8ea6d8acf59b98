/**
 * What programs send to a terminal: commands, such as "ESC[32m" for green, titles of its window, signs
 * that move the place of writing, and words.
 */
const SENT =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: commands begin with ESC
  /\x1b\[(\d*)[\d;:?<=>]*([@-~])|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)?|\x1b[()#]?.?|([\n\r\b])|([^\x00-\x08\x0a-\x1f\x7f]+)/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: the same
const COMMANDS = /[\x00-\x08\x0b-\x1f\x7f]/;

/** Columns of a terminal, at the most. */
const WIDTH = 500;

/** What a terminal shows in the end, without colours: of a progress bar its last state. */
export function printedText(sent: string): string {
  if (!COMMANDS.test(sent)) return sent;
  const lines = [""];
  let row = 0;
  let column = 0;
  for (const [, digits, command, sign, words] of sent.matchAll(SENT)) {
    const line = lines[row] ?? "";
    const number = Number(digits);
    if (words) {
      const end = column + words.length;
      lines[row] = line.slice(0, column).padEnd(column) + words + line.slice(end);
      column = end;
    }
    if (sign) column = sign === "\b" ? Math.max(0, column - 1) : 0;
    if (sign === "\n") {
      row += 1;
      lines[row] ??= "";
    }
    if (command === "A") row = Math.max(0, row - (number || 1));
    if (command === "B") row = Math.min(lines.length - 1, row + (number || 1));
    if (command === "C") column += Math.min(number || 1, WIDTH);
    if (command === "D") column = Math.max(0, column - (number || 1));
    if (command === "G") column = Math.min(number || 1, WIDTH) - 1;
    if (command === "K") lines[row] = number === 2 ? "" : line.slice(0, column);
    if (command === "J" && number === 0) lines.splice(row, lines.length, line.slice(0, column));
  }
  return lines.join("\n");
}
