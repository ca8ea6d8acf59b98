import type { Nodes, Parents, PhrasingContent, Root } from "mdast";
import { asPrinted } from "./printed-columns.ts";

/** What the parser hands to a step after the tree: the file, whose text is the source. */
interface Source {
  toString(): string;
}

/** The part of remark's processor through which its steps and its parser know of each other. */
interface Processor {
  data: () => object;
}

const LINES_STAY = { disable: { null: ["setextUnderline", "thematicBreak"] } };
const RULE = /^([-*_])(?:[ \t]*\1){2,}[ \t]*$/;

/**
 * In what a person typed or pasted, emphasis written with underscores stays as it is: snake_case,
 * _this_. So does what terminals print: lines of "=" or "-" below others, columns, and steps. A line of "-" is a
 * rule where it stands alone.
 */
export function asTyped(this: Processor) {
  const data = this.data();
  const known: unknown = Reflect.get(data, "micromarkExtensions") ?? [];
  Object.assign(data, { micromarkExtensions: [known, LINES_STAY].flat() });
  return (tree: Root, file: Source) => keepIn(tree, file.toString());
}

function keepIn(parent: Parents, source: string): void {
  for (const child of parent.children) if ("children" in child) keepIn(child, source);
  const before: Nodes[] = parent.children;
  const children = before.flatMap(
    (child): Nodes[] => literal(child, source) ?? [asBlock(child, parent, source)],
  );
  // A list of a parent holds what its own kind may hold; texts and emphasis may stand anywhere.
  Object.assign(parent, { children: joined(children) });
}

/** What stands in place of emphasis written with underscores; nothing for every other node. */
function literal(node: Nodes, source: string): PhrasingContent[] | undefined {
  if (node.type !== "emphasis" && node.type !== "strong") return undefined;
  const start = node.position?.start.offset;
  const end = node.position?.end.offset;
  if (start === undefined || end === undefined || source[start] !== "_") return undefined;
  const width = node.type === "strong" ? 2 : 1;
  return [
    { type: "text", value: source.slice(start, start + width) },
    ...node.children,
    { type: "text", value: source.slice(end - width, end) },
  ];
}

/** A rule that stands alone, or a terminal's columns; every other node as it is. */
function asBlock(node: Nodes, parent: Parents, source: string): Nodes {
  const start = node.position?.start.offset;
  const end = node.position?.end.offset;
  // "* * *" came as lists.
  const isBlock = node.type === "paragraph" || node.type === "list";
  if (!isBlock || start === undefined || end === undefined) return node;
  if (RULE.test(source.slice(start, end))) return { type: "thematicBreak" };
  // In lists and quotes the source has their marks before each line.
  if (node.type === "list" || parent.type !== "root") return node;
  return asPrinted(source.slice(source.lastIndexOf("\n", start) + 1, end)) ?? node;
}

/** Neighbouring texts as one, without a position: they no longer match the source. */
function joined(nodes: readonly Nodes[]): Nodes[] {
  const result: Nodes[] = [];
  for (const node of nodes) {
    const last = result.at(-1);
    if (node.type === "text" && last?.type === "text") {
      result[result.length - 1] = { type: "text", value: last.value + node.value };
    } else {
      result.push(node);
    }
  }
  return result;
}
