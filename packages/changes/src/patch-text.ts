import type { CapturedTexts } from "./captured-change.ts";

/**
 * The text that `apply_patch` takes. A line like "*** Update File: src/a.ts" opens a file's
 * section; in an update "@@" opens a hunk, whose lines begin with "-", "+" or a blank.
 */
const FILE_HEADER = /^\*\*\* (Add|Update|Delete) File: (.+)$/s;
const STAYS_IN_SECTION = /^\*\*\* (?:Move to:|End of File)/;

/** What a patch text says of one file. */
export interface Section {
  type: "add" | "update" | "delete";
  lines: string[];
}

/** One file of a patch, as Codex reports it beside the text. */
export interface PatchedFile {
  type: Section["type"];
  /** The whole text of an added file. */
  content?: string;
}

/** The section of each path in a patch text. */
export function patchSections(body: string): Map<string, Section> {
  const sections = new Map<string, Section>();
  let open: Section | undefined;
  for (const line of body.split("\n")) {
    const [header, action, path = ""] = FILE_HEADER.exec(line) ?? [];
    if (header) {
      const type = action === "Add" ? "add" : action === "Delete" ? "delete" : "update";
      open = { type, lines: [] };
      sections.set(path.trim(), open);
    } else if (line.startsWith("*** ") && !STAYS_IN_SECTION.test(line)) {
      open = undefined;
    } else {
      open?.lines.push(line);
    }
  }
  return sections;
}

/** What a patch text does to each file, by path. */
export function patchTextChanges(body: string): Record<string, PatchedFile> {
  const files = [...patchSections(body)].map(([path, { type, lines }]): [string, PatchedFile] => {
    if (type !== "add") return [path, { type }];
    const added = lines.filter((line) => line.startsWith("+")).map((line) => line.slice(1));
    return [path, { type, content: joined(added) }];
  });
  return Object.fromEntries(files);
}

/** The hunks of an update, each as the excerpt before and the excerpt after. */
export function excerptHunks(lines: readonly string[]): Required<CapturedTexts>[] {
  const hunks: { old: string[]; new: string[] }[] = [];
  for (const line of lines) {
    if (line.startsWith("@@") || hunks.length === 0) hunks.push({ old: [], new: [] });
    const hunk = hunks.at(-1);
    const mark = line[0] ?? " ";
    if (mark === "-" || mark === " ") hunk?.old.push(line.slice(1));
    if (mark === "+" || mark === " ") hunk?.new.push(line.slice(1));
  }
  return hunks.map(excerpt).filter((hunk) => hunk.old !== hunk.new);
}

/** Empty lines at the end of both sides belong to the patch's layout, not to the file. */
function excerpt(hunk: { old: string[]; new: string[] }): Required<CapturedTexts> {
  let common = 0;
  while (hunk.old.at(-1 - common) === "" && hunk.new.at(-1 - common) === "") common += 1;
  const text = (lines: string[]) => joined(lines.slice(0, lines.length - common));
  return { old: text(hunk.old), new: text(hunk.new) };
}

/** An empty last line needs a line feed of its own: else nobody counts it. */
function joined(lines: readonly string[]): string {
  return lines.join("\n") + (lines.at(-1) === "" ? "\n" : "");
}
