import { wordsOf } from "./memory-claims.ts";

/** Words that questions are made of, and that say nothing of what is asked for. */
const FILLERS = new Set(
  `a about an and any are as at be been but by can could did do does for from had has have how i if in
  into is it its me my not of on or our should so that the their them then there these they this to
  us was we were what when where which who whom whose why will with would you your`.split(/\s+/),
);

/** More than this much of a question must be answered: a guess is worse than nothing. */
const GUESS = 0.5;

const STEM_SHARE = 0.7;
/** A shorter word has no other forms. */
export const SHORTEST_STEM = 4;

/** Scripts that put no space between words. */
export const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u;

/** Without accents: people leave them out when they search. */
function wordsIn(text: string): string[] {
  const plain = text.normalize("NFKD").replace(/[\u0300-\u036f]/g, "");
  const runs = wordsOf(plain).split(" ").filter(Boolean);
  return UNSPACED.test(text) ? runs.flatMap(wordsOfRun) : runs;
}

let segmenter: Intl.Segmenter | undefined;

function wordsOfRun(run: string): string[] {
  segmenter ??= new Intl.Segmenter(undefined, { granularity: "word" });
  return Array.from(segmenter.segment(run), ({ segment }) => segment);
}

/** The words of a question that an answer has to tell of. */
export function tellingWords(question: string): string[] {
  const words = [...new Set(wordsIn(question))];
  const telling = words.filter((word) => !FILLERS.has(word));
  return telling.length > 0 ? telling : words;
}

/** How much of a question a text tells of, from 0 to 1. Nothing when that is too little. */
export function relevance(asked: readonly string[], text: string): number {
  const told = wordsIn(text);
  const found = asked.filter((word) => told.some((other) => isLike(word, other))).length;
  const share = found / asked.length;
  return share > GUESS ? share : 0;
}

/** The same word, or another form of it: "rounded" answers "rounding". */
function isLike(one: string, other: string): boolean {
  const [shorter, longer] = one.length < other.length ? [one, other] : [other, one];
  return (
    shorter === longer || (shorter.length >= SHORTEST_STEM && longer.startsWith(stemOf(shorter)))
  );
}

/** The beginning that the forms of a word share. */
export function stemOf(word: string): string {
  return word.slice(0, Math.max(SHORTEST_STEM, Math.ceil(word.length * STEM_SHARE)));
}
