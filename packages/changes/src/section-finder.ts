import { isAbsolutePath, isWindowsAbsolutePath } from "@quillmere/schema/paths.ts";
import type { patchSections, Section } from "./patch-text.ts";

type Sections = ReturnType<typeof patchSections>;

/**
 * Finds the section of a file. Codex names files by absolute paths, its patch often by relative
 * ones: then the path has to end in the section's, and in no other.
 */
export function sectionFinder(sections: Sections): (path: string) => Section | undefined {
  const findExactly = finderByEnd(sections, (path) => path);
  const findOnWindows = finderByEnd(sections, (path) => path.replaceAll("\\", "/").toLowerCase());
  return (path) => {
    const exact = sections.get(path);
    if (exact) return exact;
    const found = isWindowsAbsolutePath(path) ? findOnWindows(path) : findExactly(path);
    return found.length === 1 ? found[0] : undefined;
  };
}

/** One look for each depth of folders that the patch names: it may name thousands of files. */
function finderByEnd(sections: Sections, comparable: (path: string) => string) {
  const relative = [...sections].filter(([path]) => !isAbsolutePath(path));
  const byEnd = Map.groupBy(relative, ([path]) => comparable(path));
  const depths = new Set([...byEnd.keys()].map((end) => end.split("/").length));
  return (path: string): Section[] => {
    const names = comparable(path).split("/");
    return [...depths]
      .filter((depth) => depth < names.length)
      .flatMap((depth) => byEnd.get(names.slice(-depth).join("/")) ?? [])
      .map(([, section]) => section);
  };
}
