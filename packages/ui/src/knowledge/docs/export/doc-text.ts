import type { Node as RichNode } from "@tiptap/pm/model";
import { parseDoc } from "../markdown-bridge.ts";

export interface DocTextOptions {
  /** What a bulleted item begins with: "- " unless given. */
  bullet?: string;
  /** What stands for a session; nothing: its name as the doc has it. */
  session?: (sessionId: string) => string | undefined;
  /** A table's row, made of the words of its cells: with tabs between them unless given. */
  row?: (cells: readonly string[]) => string;
}

/** The words that a reader reads, without markup. */
export const docText = (markdown: string, options?: DocTextOptions) =>
  blocksText(parseDoc(markdown).children, options);

export function blocksText(blocks: readonly RichNode[], options: DocTextOptions = {}): string {
  return blocks
    .map((block) => textOf(block, "", options))
    .filter((text) => text.trim() !== "")
    .join("\n\n");
}

function textOf(block: RichNode, indent: string, options: DocTextOptions): string {
  const inner = (node: RichNode, by = indent) =>
    node.children.map((child) => textOf(child, by, options)).join("\n");
  const { name } = block.type;
  if (name.endsWith("List")) {
    const marks = block.children.map((item, index) => markOf(block, item, index, options));
    return block.children
      .map((item, index) => indent + marks[index] + inner(item, `${indent}  `).trimStart())
      .join("\n");
  }
  if (name === "table") return block.children.map((row) => rowText(row, options)).join("\n");
  if (name === "horizontalRule") return "----";
  if (name === "blockquote") return inner(block).replaceAll(/^/gm, "> ");
  return block.isTextblock ? wordsOf(block, options) : inner(block);
}

function markOf(list: RichNode, item: RichNode, index: number, options: DocTextOptions): string {
  if (list.type.name === "orderedList") return `${(list.attrs.start ?? 1) + index}. `;
  if (list.type.name === "taskList") return item.attrs.checked ? "[x] " : "[ ] ";
  return options.bullet ?? "- ";
}

function rowText(row: RichNode, options: DocTextOptions): string {
  const cells = row.children.map((cell) =>
    cell.children.map((block) => textOf(block, "", options)).join("\n"),
  );
  return options.row?.(cells) ?? cells.map((cell) => cell.replaceAll("\n", " ")).join("\t");
}

function wordsOf(block: RichNode, { session }: DocTextOptions): string {
  const words = block.children.map((node) => {
    if (node.type.name === "hardBreak") return "\n";
    if (node.type.name !== "docSession") return node.text ?? "";
    const { sessionId } = node.attrs;
    return session?.(sessionId) ?? `session:${sessionId}`;
  });
  return words.join("");
}
