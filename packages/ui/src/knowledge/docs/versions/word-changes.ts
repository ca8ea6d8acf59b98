import { commonEnds } from "@quillmere/changes/line-diff.ts";

/** A change of more tokens is shown as one stretch replaced. */
const MAX_EDITS = 4_000;
const TOKEN = /\s+|[\p{L}\p{N}_'’-]+|./gsu;

/** A stretch of text that stayed, came or went. */
export interface WordPart {
  kind: "same" | "add" | "del";
  text: string;
}

/** Words, blanks and single other characters, which joined give the text again. */
export function tokens(text: string): string[] {
  return text.match(TOKEN) ?? [];
}

/** What a reader sees changed between two texts. */
export function diffWords(before: string, after: string): WordPart[] {
  const [old, fresh] = [tokens(before), tokens(after)];
  const [start, end] = commonEnds(old, fresh);
  const parts = [
    part("same", old.slice(0, start)),
    ...middle(old.slice(start, old.length - end), fresh.slice(start, fresh.length - end)),
    part("same", old.slice(old.length - end)),
  ];
  return readable(joined(parts));
}

function part(kind: WordPart["kind"], words: readonly string[]): WordPart {
  return { kind, text: words.join("") };
}

function joined(parts: readonly WordPart[]): WordPart[] {
  const runs: { kind: WordPart["kind"]; texts: string[] }[] = [];
  for (const { kind, text } of parts) {
    const last = runs.at(-1);
    if (text === "") continue;
    if (last?.kind === kind) last.texts.push(text);
    else runs.push({ kind, texts: [text] });
  }
  return runs.map(({ kind, texts }) => part(kind, texts));
}

/**
 * The shortest edit from one list to the other, after Myers. A pass of d edits knows how far it gets on
 * each diagonal (words of `a` less words of `b`) from -d to d; place i stands for diagonal 2i - d.
 */
export function middle(a: readonly string[], b: readonly string[]): WordPart[] {
  const replaced = [part("del", a), part("add", b)];
  if (a.length === 0 || b.length === 0) return joined(replaced);
  const passes: Int32Array[] = [];
  for (let edits = 0; edits <= Math.min(a.length + b.length, MAX_EDITS); edits++) {
    const before = passes.at(-1);
    const reached = new Int32Array(edits + 1);
    for (let place = 0; place <= edits; place++) {
      const diagonal = 2 * place - edits;
      let x = before ? stepTo(before, place).x : 0;
      while (x < a.length && x - diagonal < b.length && a[x] === b[x - diagonal]) x += 1;
      reached[place] = x;
      if (x >= a.length && x - diagonal >= b.length) return walkedBack(a, b, passes, place);
    }
    passes.push(reached);
  }
  return replaced;
}

/** From where the next pass comes to a place: by a word of `b`, or by one of `a`. */
function stepTo(before: Int32Array, place: number): { from: number; x: number; isAdd: boolean } {
  const left = before[place - 1] ?? -1;
  const above = before[place] ?? -1;
  const isAdd = place === 0 || (place < before.length && left < above);
  return isAdd ? { from: place, x: above, isAdd } : { from: place - 1, x: left + 1, isAdd };
}

function walkedBack(
  a: readonly string[],
  b: readonly string[],
  passes: readonly Int32Array[],
  end: number,
): WordPart[] {
  const parts: WordPart[] = [];
  let [x, y, place] = [a.length, b.length, end];
  for (const before of passes.toReversed()) {
    const step = stepTo(before, place);
    for (; x > step.x; y--) parts.push({ kind: "same", text: a[--x] ?? "" });
    if (step.isAdd) parts.push({ kind: "add", text: b[--y] ?? "" });
    else parts.push({ kind: "del", text: a[--x] ?? "" });
    place = step.from;
  }
  while (x > 0) parts.push({ kind: "same", text: a[--x] ?? "" });
  return parts.reverse();
}

/** A rewritten sentence reads as its old words, then its new ones, not as one after the other. */
export function readable(parts: readonly WordPart[]): WordPart[] {
  const shown: WordPart[] = [];
  let [gone, come] = ["", ""];
  const flush = () => {
    if (gone) shown.push({ kind: "del", text: gone });
    if (come) shown.push({ kind: "add", text: come });
    [gone, come] = ["", ""];
  };
  for (const [place, one] of parts.entries()) {
    const { kind, text } = one;
    const next = parts[place + 1];
    const isBetween = text.trim() === "" && (gone || come) && next && next.kind !== "same";
    if (kind === "same" && !isBetween) {
      flush();
      shown.push(one);
      continue;
    }
    if (kind !== "add") gone += text;
    if (kind !== "del") come += text;
  }
  flush();
  return shown;
}

/** Whatever stands between blanks; the control character that ends a table's cell is none. */
const WORD = /[^\s\p{Cc}]+/gu;

/** In words. */
function changeSize(parts: readonly WordPart[]): { added: number; removed: number } {
  const count = (kind: WordPart["kind"]) =>
    parts.flatMap((one) => (one.kind === kind && one.text.match(WORD)) || []).length;
  return { added: count("add"), removed: count("del") };
}

/** What changed, in one line. */
export function changeWords(parts: readonly WordPart[]): string {
  const { added, removed } = changeSize(parts);
  const told = [
    added > 0 && `${added} ${added === 1 ? "word" : "words"} added`,
    removed > 0 && `${removed} taken out`,
  ].filter(Boolean);
  return told.join(", ") || "No changes to the words";
}
