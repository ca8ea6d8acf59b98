import type { Nodes, Parents, PhrasingContent, Root } from "mdast";

/** How writers end a line in a table's cell, where Markdown has no other way. */
export const LINE_BREAK_TAG = /^<br\s*\/?>$/i;

/** A line ends where its writer ended it; in Markdown it would go on. */
export function keepLines() {
  return (tree: Root) => keepIn(tree);
}

function keepIn(parent: Parents): void {
  const before: Nodes[] = parent.children;
  const children = before.flatMap((child): Nodes[] => {
    if (child.type === "text") return linesOf(child.value);
    const isInCell = parent.type === "tableCell";
    if (isInCell && child.type === "html" && LINE_BREAK_TAG.test(child.value)) {
      return [{ type: "break" }];
    }
    if ("children" in child) keepIn(child);
    return [child];
  });
  // A list of a parent holds what its own kind may hold; breaks may stand wherever texts do.
  Object.assign(parent, { children });
}

function linesOf(text: string): PhrasingContent[] {
  return text.split("\n").flatMap((value, place): PhrasingContent[] => {
    const line = { type: "text", value } as const;
    return place === 0 ? [line] : [{ type: "break" }, line];
  });
}
