import { parentPort, workerData } from "node:worker_threads";
import dictionary from "dictionary-en";
import nspell from "nspell";

export type SpellingRequest = { add: string } | { id: number; check: string };

export interface SpellingAnswer {
  id: number;
  isCorrect: boolean;
  suggestions: string[];
}

// Loading takes 0.2 s, and so does a word that is far from any other: it all happens here.
const checker = nspell(dictionary);
const ownWords: string[] = workerData;
for (const word of ownWords) checker.add(word);

parentPort?.on("message", (request: SpellingRequest) => {
  if ("add" in request) {
    checker.add(request.add);
    return;
  }
  // The dictionary writes "don't" with a straight apostrophe.
  const word = request.check.replaceAll("’", "'");
  const isCorrect = checker.correct(word);
  const suggestions = isCorrect ? [] : checker.suggest(word);
  parentPort?.postMessage({ id: request.id, isCorrect, suggestions } satisfies SpellingAnswer);
});
