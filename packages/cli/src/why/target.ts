import { isAbsolute, relative, resolve, sep } from "node:path";
import { isWhyTarget, type WhyTarget } from "@quillmere/schema/why.ts";

const PULL_REQUEST =
  /^(?:#|https?:\/\/(?:www\.)?github\.com\/([\w.-]+\/[\w.-]+)\/pull\/)(\d{1,9})(?:[/?#]\S*)?$/;
const LINE = /^(.+):([1-9]\d{0,8})$/;

/** What a person asked about. A path may be relative to where they are, or to the repository. */
export function whyTarget(text: string, root: string, cwd: string): WhyTarget {
  if (!isWhyTarget(text)) {
    throw new Error("Name a commit, a file line (path:line) or a pull request.");
  }
  const target = text.trim();
  const number = PULL_REQUEST.exec(target)?.[2];
  if (number) return { kind: "pr", number: Number(number) };
  const [, path, line] = LINE.exec(target) ?? [];
  if (!path || !line) return { kind: "commit", rev: target };
  const fromHere = relative(root, resolve(cwd, path));
  const isHere = cwd !== root && !fromHere.startsWith("..") && !isAbsolute(fromHere);
  const isOutside = isAbsolute(path) || isHere;
  // Git knows its files with one kind of slash.
  const file = (isOutside ? fromHere : path).replaceAll(sep, "/");
  return { kind: "line", file, line: Number(line) };
}

/** The repository, as "owner/name", that a pull request's address names. */
export function namedRepository(text: string): string | undefined {
  return PULL_REQUEST.exec(text.trim())?.[1];
}
