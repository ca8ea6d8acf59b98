import { type Command, type Editor, Extension } from "@tiptap/core";
import type { Node as RichNode } from "@tiptap/pm/model";

/**
 * Enter beside a line break takes its place: the words before it and those behind it are paragraphs or items of
 * their own. In front of the break, the new line comes between them. Markdown has no paragraph that begins or
 * ends with a line break, so the new line would be lost with the next edit of somebody else.
 */
export const EnterAtBreak = Extension.create({
  name: "docEnterAtBreak",
  // Before the keys of the other extensions.
  priority: 1_000,
  addKeyboardShortcuts() {
    return {
      Enter: () => splitAtBreak(this.editor),
      "Shift-Enter": () => breakAtBreak(this.editor),
    };
  },
});

function splitAtBreak(editor: Editor): boolean {
  const { $head, empty } = editor.state.selection;
  const { pos, parent, nodeBefore, nodeAfter } = $head;
  const isBefore = isBreak(nodeAfter) || nodeAfter?.text?.startsWith("\n");
  const isBehind = isBreak(nodeBefore) || nodeBefore?.text?.endsWith("\n");
  const at = isBefore ? pos : pos - 1;
  const isBetweenLines = (isBefore || isBehind) && at > $head.start() && at + 1 < $head.end();
  if (!empty || !isBetweenLines || parent.type.name !== "paragraph") return false;
  const { name } = $head.node(-1).type;
  const split: Command = ({ commands }) =>
    name.endsWith("Item") ? commands.splitListItem(name) : commands.splitBlock();
  const apart = editor
    .chain()
    .setTextSelection({ from: at, to: at + 1 })
    .command(split);
  return (isBefore ? apart.setTextSelection(at).command(split) : apart).run();
}

/** In front of a plain line break, both have to be those of Markdown: else it has no line between them. */
function breakAtBreak(editor: Editor): boolean {
  const { $head, empty } = editor.state.selection;
  const isPlain =
    empty && $head.parent.type.name === "paragraph" && $head.nodeAfter?.text?.startsWith("\n");
  if (!isPlain) return false;
  const { pos } = $head;
  return editor
    .chain()
    .setTextSelection({ from: pos, to: pos + 1 })
    .setHardBreak()
    .setTextSelection(pos)
    .setHardBreak()
    .run();
}

const isBreak = (node: RichNode | null) => node?.type.name === "hardBreak";
