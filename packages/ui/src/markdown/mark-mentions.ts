import type { PlacedMention } from "@quillmere/mentions/layout.ts";
import type { Nodes, Parents, PhrasingContent, Root, Text } from "mdast";

/** What the parser hands to a step after the tree: the file, whose text is the source. */
interface Source {
  toString(): string;
}

/** Mentions in these stay as written, with everything inside them. */
const LEAVE = new Set<Nodes["type"]>(["link", "linkReference"]);

/**
 * Turns the placed mentions into elements. It goes by places in the source, so it comes before every
 * step that joins texts.
 */
export function markMentions({ placed }: { placed: readonly PlacedMention[] }) {
  return (tree: Root, file: Source) => {
    if (placed.length > 0) markIn(tree, file.toString(), placed);
  };
}

function markIn(parent: Parents, source: string, placed: readonly PlacedMention[]): void {
  if (LEAVE.has(parent.type)) return;
  const before: Nodes[] = parent.children;
  const children = before.flatMap((child): Nodes[] => {
    if (child.type === "text") return cut(child, source, placed);
    if ("children" in child) markIn(child, source, placed);
    return [child];
  });
  // A list of a parent holds what its own kind may hold; texts and marks may stand wherever texts do.
  Object.assign(parent, { children });
}

/** A text cut at its mentions; whole where an escape moved its characters away from the source. */
function cut(node: Text, source: string, placed: readonly PlacedMention[]): PhrasingContent[] {
  const start = node.position?.start.offset;
  const end = node.position?.end.offset;
  if (start === undefined || end === undefined || source.slice(start, end) !== node.value) {
    return [node];
  }
  const pieces: PhrasingContent[] = [];
  let from = start;
  for (const mention of placed) {
    if (mention.start < from || mention.end > end) continue;
    if (mention.start > from) pieces.push(text(source.slice(from, mention.start)));
    pieces.push(mark(mention));
    from = mention.end;
  }
  if (from < end) pieces.push(text(source.slice(from, end)));
  return pieces;
}

function text(value: string): PhrasingContent {
  return { type: "text", value };
}

function mark({ tone, name = "", label }: PlacedMention): PhrasingContent {
  const data = { hName: "mention-ref", hProperties: { tone, name } };
  return { type: "emphasis", data, children: [{ type: "text", value: label }] };
}
