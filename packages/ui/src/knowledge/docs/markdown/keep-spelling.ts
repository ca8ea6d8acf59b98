import { lcsSteps } from "@quillmere/changes/lcs.ts";
import { readAlike } from "./reader.ts";
import type { Respelled } from "./rebase-edit.ts";
import { editBetween, edited, type TextEdit } from "./text-edit.ts";

/** Longer blocks are written the editor's way instead of being compared word by word. */
const MAX_LENGTH = 20_000;
const WORD = /[\p{L}\p{N}]+|\s+|./gsu;

/**
 * An edit in lines that the doc spells its own way, made at the same words there: "* one" and
 * "_emphasis_" stay. The editor's spelling only where no such edit reads the same.
 */
export function keepSpelling({ source, base, next, links }: Respelled): string {
  if (source.length > MAX_LENGTH) return next;
  const edit = editBetween(base, next);
  const text = withBulletsOf(source, edit.text);
  const candidates = placesIn(source, base, edit).map((place) =>
    edited(source, { ...place, text }),
  );
  candidates.push(...withLineOf(next, source, base));
  return candidates.find((candidate) => readAlike(candidate, next, links)) ?? next;
}

/** New items get the mark that the others have. */
function withBulletsOf(source: string, text: string): string {
  const bullet = /^\s*([*+-])\s/m.exec(source)?.[1];
  return bullet ? text.replaceAll(/^([ \t]*)-(?=\s)/gm, `$1${bullet}`) : text;
}

/** The doc's lines with only the changed one in the editor's spelling. */
function withLineOf(next: string, source: string, base: string): string[] {
  const [before, after, lines] = [base, next, source].map((text) => text.split("\n"));
  if (!before || !after || !lines || before.length !== after.length) return [];
  const changed = after.findIndex((line, index) => line !== before[index]);
  const line = withBulletsOf(source, after[changed] ?? "");
  return changed < lines.length ? [lines.with(changed, line).join("\n")] : [];
}

/** Where the edited stretch may stand in the other spelling, the likeliest first. */
function placesIn(source: string, base: string, edit: TextEdit): Omit<TextEdit, "text">[] {
  const placeOf = placer(base, source);
  const from = placeOf(edit.from);
  if (edit.from === edit.to) return from.map((at) => ({ from: at, to: at }));
  const to = placeOf(edit.to);
  return from
    .toReversed()
    .flatMap((start) => to.map((end) => ({ from: start, to: end })))
    .filter((place) => place.from <= place.to);
}

/**
 * Carries an offset from one spelling to the other. Inside a word that both have there is one place,
 * else some beside the nearest such words, the likeliest first.
 */
export function placer(base: string, source: string): (offset: number) => number[] {
  if (source.length > MAX_LENGTH) return (offset) => [Math.min(offset, source.length)];
  const pairs = sharedWords(base, source);
  return (offset) => {
    const index = pairs.findIndex(({ base: start, length }) => start + length > offset);
    const next = pairs[index] ?? { base: base.length, source: source.length };
    if (next.base < offset) return [next.source + offset - next.base];
    const before = index < 0 ? pairs.at(-1) : pairs[index - 1];
    const behind = before ? before.source + before.length : 0;
    const past = offset - (before ? before.base + before.length : 0);
    const places = [behind, next.source, behind + past, next.source - next.base + offset];
    return [...new Set(places)].filter((place) => place >= behind && place <= next.source);
  };
}

interface SharedWord {
  base: number;
  source: number;
  length: number;
}

function sharedWords(base: string, source: string): SharedWord[] {
  const [one, other] = [base.match(WORD) ?? [], source.match(WORD) ?? []];
  const shared: SharedWord[] = [];
  const at = { base: 0, source: 0 };
  let [inBase, inSource] = [0, 0];
  for (const step of lcsSteps(one, other)) {
    const length = (step === "new" ? other[inSource] : one[inBase])?.length ?? 0;
    if (step === "both") shared.push({ ...at, length });
    if (step !== "new") {
      at.base += length;
      inBase += 1;
    }
    if (step !== "old") {
      at.source += length;
      inSource += 1;
    }
  }
  return shared;
}
