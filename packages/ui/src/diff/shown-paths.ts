import { type DisplayPath, displayPath } from "./display-path.ts";

export type ShownPaths = (path: string) => DisplayPath;

/**
 * Each path as a reader sees it, by the path as it was reported. Two that would read alike show more
 * of themselves, so that two files never look like one.
 */
export function shownPaths(
  files: readonly { path: string; previousPath?: string }[],
  root: string | null,
): ShownPaths {
  const paths = new Set(files.flatMap(({ path, previousPath }) => [path, previousPath ?? path]));
  let shown = new Map([...paths].map((path) => [path, displayPath(path, root)]));
  shown = withoutTwins(shown, (_path, { full }) => full);
  shown = withoutTwins(shown, (path) => path);
  return (path) => shown.get(path) ?? displayPath(path, root);
}

function withoutTwins(
  shown: ReadonlyMap<string, DisplayPath>,
  longer: (path: string, shown: DisplayPath) => string,
): Map<string, DisplayPath> {
  const counts = new Map<string, number>();
  for (const { text } of shown.values()) counts.set(text, (counts.get(text) ?? 0) + 1);
  return new Map(
    [...shown].map(([path, one]) => {
      if (counts.get(one.text) === 1) return [path, one];
      const text = longer(path, one);
      return [path, { text, full: text }];
    }),
  );
}
