import type { TextOp, TextOpPart } from "./text-operations.ts";

/** Stands for the number of an item. */
const ANY = "\uFFFF";

/** A text in which all items of numbered lists begin alike, and their numbers. */
export function numberedIn(text: string): { text: string; numbers: string[] } {
  const numbers: string[] = [];
  const alike = text.replaceAll(/(?<=^[ \t>]*)\d+(?=[.)](?:\s|$))/gm, (number) => {
    numbers.push(number);
    return ANY;
  });
  return { text: alike, numbers };
}

/**
 * The edit that brings items into a numbered list, or takes some out: whole lines come or go, and the
 * items below count on. Nothing when the text has as many items as before. `diff` tells how texts without
 * their numbers differ.
 */
export function listDiff(
  before: string,
  after: string,
  diff: (before: string, after: string) => TextOp,
): TextOpPart[] | undefined {
  const [old, fresh] = [numberedIn(before), numberedIn(after)];
  const [gone, come] = [old.numbers, fresh.numbers];
  if (gone.length === 0 || come.length === 0 || gone.length === come.length) return undefined;
  if (before.includes(ANY) || after.includes(ANY)) return undefined;
  let at = 0;
  return [...diff(old.text, fresh.text), old.text.length].flatMap((part) => {
    if (typeof part === "string") return part.replaceAll(ANY, () => come.shift() ?? "");
    const isKept = typeof part === "number";
    const text = old.text.slice(at, at + (isKept ? part : part.d));
    at += text.length;
    const [first = "", ...items] = text.split(ANY);
    const keep = ({ length }: string) => (isKept ? length : { d: length });
    return [
      keep(first),
      ...items.flatMap((words) => {
        const number = gone.shift() ?? "";
        const next = isKept ? come.shift() : number;
        const numbered = next === number ? [keep(number)] : [next ?? "", { d: number.length }];
        return [...numbered, keep(words)];
      }),
    ];
  });
}
