import type { Slice } from "@tiptap/pm/model";
import { blocksText } from "../export/doc-text.ts";

/** What other programs get as plain text: the words that a reader reads. */
export function copiedText({ content, openStart, openEnd }: Slice): string {
  let blocks = content.content;
  // Words out of one item of a list are no list.
  for (let depth = Math.min(openStart, openEnd); depth > 0; depth--) {
    const [only, more] = blocks;
    if (!only || more || only.isTextblock || only.childCount > 1) break;
    blocks = only.children;
  }
  return blocksText(blocks);
}
