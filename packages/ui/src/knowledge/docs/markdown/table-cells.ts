import { TableCell, TableHeader } from "@tiptap/extension-table";
import { Fragment, type Node as RichNode, Slice } from "@tiptap/pm/model";
import { type EditorState, Plugin } from "@tiptap/pm/state";

/** A cell is one line of Markdown: it holds line breaks where other blocks hold paragraphs. */
const content = "paragraph";

export const DocTableHeader = TableHeader.extend({ content });

export const DocTableCell = TableCell.extend({
  content,
  addKeyboardShortcuts: () => ({
    Enter: ({ editor }) => isInCell(editor.state) && editor.commands.setHardBreak(),
  }),
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        transformPasted: (slice, { state }) => (isInCell(state) ? inOneParagraph(slice) : slice),
      },
    }),
  ],
});

const isInCell = ({ selection: { $head } }: EditorState) => isTableCell($head.node(-1));

export function isTableCell(node?: RichNode): boolean {
  const { tableRole } = node?.type.spec ?? {};
  return tableRole === "cell" || tableRole === "header_cell";
}

/** Lines of text come as a cell each; copied cells come in a table. */
function inOneParagraph(slice: Slice): Slice {
  const lines: RichNode[] = [];
  slice.content.descendants((node) => {
    if (node.isTextblock) lines.push(node);
    return !node.isTextblock;
  });
  const [first] = lines;
  if (!first || lines.length < 2 || slice.content.firstChild?.type.name === "table") return slice;
  const { nodes } = first.type.schema;
  const words = lines.flatMap(({ children }, index) =>
    index > 0 && nodes.hardBreak ? [nodes.hardBreak.create(), ...children] : children,
  );
  return new Slice(Fragment.from(nodes.paragraph?.create(null, words)), 1, 1);
}
