import { breathe } from "./breath.ts";

/** More than any text that is kept whole, so that what is cut here is marked as cut later. */
const KEPT_BYTES = 1280 * 1024;
const TAIL_BYTES = 64 * 1024;
const BLOCK_BYTES = 1024 * 1024;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const UNICODE_ESCAPE = 0x75;
const LINE_BREAK_ESCAPE = 0x6e;
const LONGEST_ESCAPE = 6;

/**
 * A line of JSON without the middle of its longest texts, so that parsing it never holds up the
 * process: pictures and outputs of many megabytes are not kept anyway. Line breaks stay counted.
 */
export async function shortened(line: Buffer): Promise<Buffer> {
  const kept: Buffer[] = [];
  let copied = 0;
  for (let open = line.indexOf(QUOTE); open !== -1; ) {
    const close = await endOfString(line, open + 1);
    if (close - open > KEPT_BYTES + TAIL_BYTES) {
      const cut = safePlace(line, open + KEPT_BYTES);
      const goOn = safePlace(line, close - TAIL_BYTES);
      const breaks = await lineBreaks(line.subarray(cut, goOn));
      kept.push(line.subarray(copied, cut), Buffer.from("\\n".repeat(breaks)));
      copied = goOn;
    }
    open = line.indexOf(QUOTE, close + 1);
  }
  return Buffer.concat([...kept, line.subarray(copied)]);
}

async function endOfString(line: Buffer, from: number): Promise<number> {
  for (let at = from; at < line.length; ) {
    const stop = Math.min(at + BLOCK_BYTES, line.length);
    for (; at < stop; at += 1) {
      if (line[at] === QUOTE) return at;
      if (line[at] === BACKSLASH) at += 1;
    }
    await breathe();
  }
  return line.length;
}

async function lineBreaks(text: Buffer): Promise<number> {
  let count = 0;
  for (let at = 0; at < text.length; ) {
    const stop = Math.min(at + BLOCK_BYTES, text.length);
    for (; at < stop; at += 1) {
      if (text[at] !== BACKSLASH) continue;
      at += 1;
      if (text[at] === LINE_BREAK_ESCAPE) count += 1;
    }
    await breathe();
  }
  return count;
}

/** The nearest place before that cuts neither a character nor an escape such as `\u00e9`. */
function safePlace(line: Buffer, wanted: number): number {
  let at = wanted;
  while (isContinued(line, at) || isInEscape(line, at)) at -= 1;
  return at;
}

function isContinued(line: Buffer, at: number): boolean {
  return ((line[at] ?? 0) & 0xc0) === 0x80;
}

function isInEscape(line: Buffer, at: number): boolean {
  const slash = line.lastIndexOf(BACKSLASH, at - 1);
  if (at - slash >= LONGEST_ESCAPE) return false;
  let start = slash;
  while (line[start - 1] === BACKSLASH) start -= 1;
  const beginsHere = (slash - start) % 2 === 0;
  const length = line[slash + 1] === UNICODE_ESCAPE ? LONGEST_ESCAPE : 2;
  return beginsHere && at - slash < length;
}
