/**
 * Colours one line of code. Lines are read alone, so a comment or a string that began further up is
 * not known: better plain than a guess that colours the rest of the file.
 */

const FAMILIES = ["c", "python", "shell", "sql", "css", "markup", "data", "none"] as const;
/**
 * Drawn from the list, so a family added there must also get an entry in each of the records
 * below, or they fail to type-check.
 */
export type Family = (typeof FAMILIES)[number];
type TokenKind = "plain" | "keyword" | "string" | "comment" | "number" | "type";

/**
 * The texts of a line's tokens, joined, give the line back unchanged. `paint` compares that joined
 * text with its spans and drops the marks if they differ.
 */
export interface Token {
  text: string;
  kind: TokenKind;
}

/**
 * Longer lines come back as one plain token; a line of exactly 2000 is still coloured.
 */
const MAX_LENGTH = 2000;

const EXTENSIONS: Readonly<Record<Family, string>> = {
  c: "ts tsx js jsx mjs cjs java kt go rs c h cpp cc hpp cs swift scala dart php",
  python: "py rb",
  shell: "sh bash zsh tf toml yaml yml dockerfile env",
  sql: "sql",
  css: "css scss less",
  markup: "html xml svg vue mdx",
  data: "json jsonc",
  none: "",
};

/**
 * Split by `\w+`, so the line breaks inside the lists do not matter. Case does: `True` and `true`
 * differ, except in sql, whose words must stand here in lower case because `kindOf` lowers the
 * name first.
 */
const KEYWORDS: Readonly<Record<Family, string>> = {
  c: `abstract as async await break case catch class const continue declare default delete do else
    enum export extends false final finally fn for from func function go if impl implements import
    in instanceof interface let match mod module mut namespace new nil null package private
    protected pub public readonly return satisfies self static struct super switch this throw true
    try type typeof undefined use var void where while yield`,
  python: `and as assert async await break class continue def del elif else end except False finally
    for from if import in is lambda module None nonlocal not or pass raise require return self True
    try while with yield`,
  shell: `case do done echo elif else esac exit export fi for function if in local return then true
    false until while resource variable module locals output data`,
  sql: `add alter and as asc begin by case check commit create default delete desc distinct drop else
    end exists foreign from grant group having if in index insert into is join key left limit not
    null on or order policy primary references returning select set table then to union unique
    update using values view when where with`,
  css: "important media supports keyframes import",
  markup: "",
  data: "true false null",
  none: "",
};

/**
 * `(?!)` never matches and stands for "no comments". A block comment left open runs to the line's
 * end. In shell a `#` counts only at the start or after a space, so `a#b` is no comment.
 */
const COMMENT: Readonly<Record<Family, string>> = {
  c: "//.*|/\\*.*?(?:\\*/|$)",
  python: "#.*",
  shell: "(?<=^|\\s)#.*",
  sql: "--.*",
  css: "(?!)",
  markup: "<!--.*?(?:-->|$)",
  data: "(?!)",
  none: "(?!)",
};
/**
 * Ends at the same quote that opened it, so "it's" in double quotes is one string. Without a
 * closing quote it runs to the end of the line, even past a lone last backslash.
 */
const STRING = "(?<quote>[\"'`])(?:\\\\.|(?!\\k<quote>)[^\\\\])*(?:\\k<quote>|\\\\?$)";
const NUMBER = "(?<![\\p{L}\\d_$])(?:0x[\\da-f_]+|\\d[\\d_]*(?:\\.[\\d_]+)?(?:e[+-]?\\d+)?)";
/**
 * Takes hyphens in, so `font-size` is one word and no part of it can pass for a keyword.
 */
const WORD = "[@$]?[\\p{L}_$][\\p{L}\\d_$-]*";

/**
 * `kindOf` reads the kind from these group names. `matchAll` needs the `g` flag and works on a
 * copy of the pattern, so sharing one per family carries no position from line to line.
 */
const PATTERNS = new Map(
  FAMILIES.map((family) => [
    family,
    new RegExp(
      `(?<comment>${COMMENT[family]})|(?<string>${STRING})|(?<number>${NUMBER})|(?<word>${WORD})`,
      "gisu",
    ),
  ]),
);
const KEYWORD_SETS = new Map(
  FAMILIES.map((family) => [family, new Set(KEYWORDS[family].match(/\w+/g))]),
);

const FAMILY_BY_EXTENSION = new Map(
  FAMILIES.flatMap((family) => EXTENSIONS[family].split(" ").map((one) => [one, family] as const)),
);

/** The family of languages that a file's name tells. */
export function familyOf(path: string): Family {
  const name = path.split("/").at(-1)?.toLowerCase() ?? "";
  if (name === "dockerfile" || name === "makefile") return "shell";
  if (!name.includes(".")) return "none";
  // Only the last extension counts: "a.test.ts" gives "ts", and ".env" gives "env", so shell. An
  // unlisted one gives "none".
  return FAMILY_BY_EXTENSION.get(name.slice(name.lastIndexOf(".") + 1)) ?? "none";
}

/** As `highlightLine`; a line that cannot be read stays plain. */
export function safeHighlight(text: string, family: Family): Token[] {
  try {
    return highlightLine(text, family);
  } catch {
    return [{ text, kind: "plain" }];
  }
}

export function highlightLine(text: string, family: Family): Token[] {
  const pattern = PATTERNS.get(family);
  if (!pattern || family === "none" || text.length > MAX_LENGTH) return [{ text, kind: "plain" }];
  const tokens: Token[] = [];
  // Where the last match ended. The text between it and the next match becomes a plain token, so
  // no character is lost.
  let end = 0;
  for (const match of text.matchAll(pattern)) {
    tokens.push({ text: text.slice(end, match.index), kind: "plain" });
    tokens.push({ text: match[0], kind: kindOf(match, family) });
    end = match.index + match[0].length;
  }
  tokens.push({ text: text.slice(end), kind: "plain" });
  return merged(tokens);
}

/**
 * One group holds the match. A leading `@` or `$` is dropped before the lookup, yet in css any
 * word with `@` is a keyword. A type needs a capital and then a small letter or a digit: `Map` and
 * `T1` are types, `T` and `MAX` are not.
 */
function kindOf({ groups }: RegExpExecArray, family: Family): TokenKind {
  if (groups?.comment) return "comment";
  if (groups?.string) return "string";
  if (groups?.number) return "number";
  const word = groups?.word ?? "";
  const name = word.replace(/^[@$]/, "");
  const isKeyword = KEYWORD_SETS.get(family)?.has(family === "sql" ? name.toLowerCase() : name);
  if (isKeyword || (family === "css" && word.startsWith("@"))) return "keyword";
  const hasTypes = family !== "sql" && family !== "markup";
  return hasTypes && /^\p{Lu}[\p{Ll}\d]/u.test(name) ? "type" : "plain";
}

/**
 * Drops empty tokens and joins neighbours of one kind. `const x = 1` ends as "const", " x = " and
 * "1", since the plain word and the gaps around it become one. Only the objects made here are
 * appended to, never the caller's tokens.
 */
function merged(tokens: readonly Token[]): Token[] {
  const joined: Token[] = [];
  for (const { text, kind } of tokens) {
    const last = joined.at(-1);
    if (text === "") continue;
    if (last?.kind === kind) last.text += text;
    else joined.push({ text, kind });
  }
  return joined;
}
