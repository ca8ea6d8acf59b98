import { type CommandProps, commands, Extension } from "@tiptap/core";
import type { Node as RichNode } from "@tiptap/pm/model";
import {
  type EditorState,
  Plugin,
  PluginKey,
  Selection,
  TextSelection,
  type Transaction,
} from "@tiptap/pm/state";
import { emptyBehind } from "../markdown/pieces.ts";
import { isEditorsTrailer } from "../markdown-bridge.ts";
import { REMOTE } from "./remote.ts";

/**
 * A doc can end in a spare line: an empty paragraph that is on screen and not in its Markdown. It gets there
 * with its first letter. So below the heading of "# Tides" the person can stand on one, and when somebody
 * writes "Low" there, the person's is the next: "# Tides", "Low", and the spare line with the caret.
 */
function hasSpareLine({ children }: RichNode, markdown: string): boolean {
  const isWritten = ({ type, childCount }: RichNode) => type.name !== "paragraph" || childCount > 0;
  const last = children.findLastIndex(isWritten);
  const [gap = ""] = /(?:\r?\n)*$/.exec(markdown) ?? [];
  return last >= 0 && children.length - 1 - last > emptyBehind({ text: "", gap, isEdge: true });
}

export function isOnSpareLine({ doc, selection }: EditorState, markdown: string): boolean {
  const { $head, empty } = selection;
  return empty && $head.parent === doc.lastChild && hasSpareLine(doc, markdown);
}

/** Puts the caret on a spare line again after an edit of others that made the doc say `markdown`. */
export function keepSpareLine(transaction: Transaction, markdown: string): void {
  const { doc } = transaction;
  if (!hasSpareLine(doc, markdown)) {
    transaction.insert(doc.content.size, doc.type.schema.node("paragraph"));
  }
  transaction.setSelection(Selection.atEnd(transaction.doc));
}

/** Whether the doc ends in a spare line that the editor has put there, and nobody else. */
const isOwnKey = new PluginKey<boolean>("docTrailingParagraph");

interface TrailingParagraphOptions {
  /** The doc's own Markdown. */
  source(): string;
}

/**
 * Behind a list, a table or code there is always a spare line to write on. The editor takes it away again
 * when something else has come before it, or when it was formatted along with everything: it would get
 * into the doc.
 */
export const TrailingParagraph = Extension.create<TrailingParagraphOptions>({
  name: "docTrailingParagraph",
  addOptions: () => ({ source: () => "" }),
  addCommands: () => ({
    toggleList:
      (...list) =>
      ({ chain }) =>
        chain()
          .command(({ tr }) => {
            leaveSpareLineOut(tr);
            return true;
          })
          .command(makeAlike)
          .command(commands.toggleList(...list))
          // Lists in the items of one that was switched off are still there.
          .command(makeAlike)
          .run(),
  }),
  addProseMirrorPlugins() {
    const { source } = this.options;
    return [
      new Plugin<boolean>({
        key: isOwnKey,
        state: { init: (_, { doc }) => isEditorsTrailer(doc), apply: endsInOwnLine },
        appendTransaction(transactions, before, { doc, selection, schema, tr }) {
          const place = leftOver(transactions, before, doc);
          const isCaretIn = selection.empty && selection.from - 1 === place;
          if (place !== undefined && !isCaretIn && hasSpareLine(before.doc, source())) {
            tr.deleteRange(place, place + 2);
          }
          if (tr.doc.lastChild?.type.name !== "paragraph") {
            tr.insert(tr.doc.content.size, schema.node("paragraph")).setMeta(isOwnKey, true);
          }
          return tr.docChanged ? tr : null;
        },
      }),
    ];
  },
});

/** Where an empty paragraph at the end begins: it has two tokens. */
const lastPlace = (doc: RichNode) => doc.content.size - 2;

/** Selected along with a list, the spare line would count as words that are not in the list yet. */
function leaveSpareLineOut(transaction: Transaction): void {
  const { doc, selection } = transaction;
  const end = lastPlace(doc);
  const isOneBlock = selection.$from.index(0) === doc.childCount - 2;
  if (!isEditorsTrailer(doc) || !isOneBlock || selection.to <= end) return;
  transaction.setSelection(TextSelection.between(selection.$from, doc.resolve(end), -1));
}

/** Lists selected together with other words become words too, all on one level. */
function makeAlike({ tr, commands: { clearNodes } }: CommandProps): boolean {
  const { $from, $to } = tr.selection;
  const blocks = tr.doc.children.slice($from.index(0), $to.indexAfter(0));
  const hasList = blocks.some(({ type }) => type.name.endsWith("List"));
  return blocks.length < 2 || !hasList || clearNodes();
}

function endsInOwnLine(transaction: Transaction, isOwn: boolean): boolean {
  const { before, doc, docChanged, mapping } = transaction;
  if (!docChanged) return isOwn;
  if (!isEditorsTrailer(doc)) return false;
  const isSame = isEditorsTrailer(before) && mapping.map(lastPlace(before)) === lastPlace(doc);
  if (isSame) return isOwn;
  return Boolean(transaction.getMeta(isOwnKey) ?? transaction.getMeta(REMOTE));
}

/** Where the spare line stands, still empty, that the person's change has made part of the doc. */
function leftOver(
  transactions: readonly Transaction[],
  before: EditorState,
  doc: RichNode,
): number | undefined {
  const isText = transactions.some((transaction) => transaction.getMeta(REMOTE));
  if (isText || !isOwnKey.getState(before) || isEditorsTrailer(doc)) return undefined;
  const place = transactions.reduce((at, { mapping }) => mapping.map(at), lastPlace(before.doc));
  const isEmpty = doc.nodeAt(place)?.isTextblock && doc.nodeAt(place)?.childCount === 0;
  return isEmpty && Selection.atEnd(doc).from === place + 1 ? place : undefined;
}
