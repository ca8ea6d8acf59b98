import type { ChainedCommands } from "@tiptap/core";
import {
  BetweenHorizontalStart,
  BetweenVerticalStart,
  Bold,
  Code,
  Grid2x2X,
  Italic,
  List,
  ListChecks,
  ListOrdered,
  type LucideIcon,
  Minus,
  SquareCode,
  Strikethrough,
  Table,
  TableColumnsSplit,
  TableRowsSplit,
  TextQuote,
  Underline,
} from "lucide-react";

export interface Tool {
  label: string;
  icon: LucideIcon;
  /** "mod+b" */
  keys?: string;
  /** It is pressed while the caret stands in one. */
  look?: string;
  run: (chain: ChainedCommands) => ChainedCommands;
}

const tool = (
  label: string,
  icon: LucideIcon,
  run: Tool["run"],
  more: Pick<Tool, "keys" | "look"> = {},
): Tool => ({ label, icon, run, ...more });

export const MARK_TOOLS = [
  tool("Bold", Bold, (chain) => chain.toggleBold(), { keys: "mod+b", look: "bold" }),
  tool("Italic", Italic, (chain) => chain.toggleItalic(), { keys: "mod+i", look: "italic" }),
  tool("Underline", Underline, (chain) => chain.toggleUnderline(), {
    keys: "mod+u",
    look: "underline",
  }),
  tool("Strikethrough", Strikethrough, (chain) => chain.toggleStrike(), {
    keys: "mod+shift+s",
    look: "strike",
  }),
  tool("Code", Code, (chain) => chain.toggleCode(), { keys: "mod+e", look: "code" }),
];

export const LIST_TOOLS = [
  tool("Bulleted list", List, (chain) => chain.toggleBulletList(), {
    keys: "mod+shift+8",
    look: "bulletList",
  }),
  tool("Numbered list", ListOrdered, (chain) => chain.toggleOrderedList(), {
    keys: "mod+shift+7",
    look: "orderedList",
  }),
  tool("Checklist", ListChecks, (chain) => chain.toggleTaskList(), {
    keys: "mod+shift+9",
    look: "taskList",
  }),
];

export const BLOCK_TOOLS = [
  tool("Quote", TextQuote, (chain) => chain.toggleBlockquote(), {
    keys: "mod+shift+b",
    look: "blockquote",
  }),
  tool("Code block", SquareCode, (chain) => chain.toggleCodeBlock(), {
    keys: "mod+alt+c",
    look: "codeBlock",
  }),
  tool("Divider", Minus, (chain) => chain.setHorizontalRule()),
  tool("Table", Table, (chain) => chain.insertTable({ rows: 3, cols: 3, withHeaderRow: true }), {
    look: "table",
  }),
];

/** Only while the caret is in a table. */
export const TABLE_TOOLS = [
  tool("Add a row below", BetweenVerticalStart, (chain) => chain.addRowAfter()),
  tool("Add a column to the right", BetweenHorizontalStart, (chain) => chain.addColumnAfter()),
  tool("Delete this row", TableRowsSplit, (chain) => chain.deleteRow()),
  tool("Delete this column", TableColumnsSplit, (chain) => chain.deleteColumn()),
  tool("Delete the table", Grid2x2X, (chain) => chain.deleteTable()),
];
