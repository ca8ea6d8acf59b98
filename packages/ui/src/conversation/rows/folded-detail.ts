const START = { lines: 10, characters: 600 };
const END = { lines: 4, characters: 240 };

/** What somebody who does not see an ask has to hear before they answer it. */
export function spokenAsk(title: string, detail: string | undefined | null): string {
  return detail ? `${title} ${foldedDetail(detail).start}` : title;
}

/** Splits a long text into what shows of it, and how many characters do not. */
export function foldedDetail(text: string): { start: string; hidden: number; end: string } {
  const lines = text.split("\n");
  const start = lines.slice(0, START.lines).join("\n").slice(0, START.characters);
  const end = lines.slice(-END.lines).join("\n").slice(-END.characters);
  const hidden = text.length - start.length - end.length;
  // Less than a line more is not worth a press.
  return hidden > 80 ? { start, hidden, end } : { start: text, hidden: 0, end: "" };
}
