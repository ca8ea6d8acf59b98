import { pathBaseName } from "@quillmere/schema/paths.ts";
import { coversFile, namesFile } from "./named-paths.ts";

/** What stands before the program that does the work. */
const STARTS = /^(?:\w+=.*|-.*|bunx|dlx|env|exec|npx|pnpm|sudo|time|yarn)$/;

/** These are done in a moment with all that they are given. */
const MOVES = /(?<!\S)(?:cp|ln|mv|rename|rm|touch|truncate)(?!\S)/;
const REPLACES = /(?<!\S)(?:g?sed|perl|ruby) (?:\S+ )*?-\w*i/;

const INSTALLS = /^(?:bun|bundle|cargo|composer|go|npm|pnpm|poetry|uv|yarn)$/;
const MANIFESTS =
  /(?:^|\/)(?:Cargo\.toml|Gemfile|composer\.json|go\.mod|package\.json|pyproject\.toml)$/;

const FORMATS = /(?<![a-z])(?:biome|black|fix|fmt|\w*format|gofmt|isort|lint|prettier|ruff)/;
/** They leave the words of a file as they are. */
const ONLY_FORMATS = /^(?:black|clang-format|gofmt|isort|prettier|rustfmt|shfmt)$/;

/** Programs that only read the files they are given, unless they are told to mend them. */
const READS =
  /^(?:awk|cargo|clang|curl|cut|docker|esbuild|eslint|find|flake8|g\+\+|gcc|git|go|javac|jest|less|mocha|mypy|nl|npm|perl|psql|pyright|pytest|rollup|rustc|g?sed|shellcheck|tr|tree|tsc|vite|vitest|vue-tsc|webpack)$/;
const MENDS = /(?<!\S)--?(?:apply|fix|in-place|w|write)(?!\S)/;
/** They run the first file that they are given. */
const RUNS = /^(?:bash|bun|deno|java|node|php|python[\d.]*|ruby|sh|source|ts-node|tsx|zsh)$/;

/** A word that is long enough to be known again. */
const TELLING = /[\p{L}\p{N}]{3,}/gu;

/** Those of a file's changed lines that a program wrote, by the words of its command. */
export function linesOfProgram(
  command: readonly string[],
  { path, root }: { path: string; root: string },
  lines: readonly string[],
): readonly string[] {
  const [start = "", ...words] = command.slice(command.findIndex((word) => !STARTS.test(word)));
  const program = pathBaseName(start) ?? start;
  const text = [program, ...words].join(" ");
  const isCovered = (places: string[]) => places.some((word) => coversFile(word, path, root));
  const named = words.findIndex((word) => namesFile(word, path));

  if (MOVES.test(text)) {
    const isHere = words.at(-1) === "." && words.some((word) => isSameName(word, path));
    // Of the files that are copied only the last one is written.
    return isHere || isCovered(program === "cp" ? words.slice(-1) : words) ? lines : [];
  }
  const alike = () => linesWith(words, lines);
  if (REPLACES.test(text)) {
    if (named >= 0) return alike().length > 0 ? alike() : lines;
    return isCovered(words) || /(?<!\S)(?:\.|xargs)(?!\S)/.test(text) ? alike() : [];
  }
  if (INSTALLS.test(program) && MANIFESTS.test(path)) return alike();
  if (FORMATS.test(text) && lines.every((line) => line === "")) return lines;
  if (ONLY_FORMATS.test(program) || (READS.test(program) && !MENDS.test(text))) return [];
  const isRun = RUNS.test(program) && words.findIndex((word) => !word.startsWith("-")) === named;
  return named >= 0 && !isRun ? lines : [];
}

function isSameName(word: string, path: string): boolean {
  return pathBaseName(word) === pathBaseName(path);
}

/** Lines that hold a word of a command, such as one that it puts in the place of another. */
function linesWith(words: readonly string[], lines: readonly string[]): string[] {
  const telling = new Set(words.flatMap((word) => word.match(TELLING) ?? []));
  return lines.filter((line) => line === "" || [...telling].some((word) => line.includes(word)));
}
