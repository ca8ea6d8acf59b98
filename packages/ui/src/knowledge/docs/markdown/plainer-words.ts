import { Fragment, type Node as RichNode } from "@tiptap/pm/model";

const EMPHASIS = new Set(["bold", "italic", "strike", "underline"]);
const SIGNED = new Set(["link", "code"]);
const EDGES = /^([\p{P}\p{S}]*)(.*?)([\p{P}\p{S}]*)$/su;

/**
 * The same words with a little less formatting, for what Markdown cannot say: a picture that is bold in
 * part, or emphasis that ends with a point before the next letter.
 */
export function plainerWords(block: RichNode): RichNode {
  const words: RichNode[] = [];
  for (const node of block.children) {
    const last = words.at(-1);
    if (last && isLiteral(last) && isLiteral(node)) {
      const shared = last.marks.filter((mark) => mark.isInSet(node.marks));
      words[words.length - 1] = node.type.schema.text(`${last.text}${node.text}`, shared);
    } else {
      words.push(node);
    }
  }
  const isClose = (index: number) =>
    /[\p{L}\p{N}]$/u.test(words[index - 1]?.text ?? "") ||
    /^[\p{L}\p{N}]/u.test(words[index + 1]?.text ?? "");
  const plainer = words.flatMap((node, index) => (isClose(index) ? withPlainEdges(node) : [node]));
  return block.copy(Fragment.from(plainer));
}

const isLiteral = ({ marks }: RichNode) => marks.some(({ type }) => type.name === "docLiteral");

function withPlainEdges(node: RichNode): RichNode[] {
  if (!node.text || isLiteral(node)) return [node];
  const plain = node.marks.filter(({ type }) => !EMPHASIS.has(type.name));
  // Links and code begin and end with signs of their own.
  if (node.marks.some(({ type }) => SIGNED.has(type.name))) return [node.mark(plain)];
  const [, before, words, after] = EDGES.exec(node.text) ?? [];
  return [
    { text: before, marks: plain },
    { text: words, marks: node.marks },
    { text: after, marks: plain },
  ].flatMap(({ text, marks }) => (text ? [node.type.schema.text(text, marks)] : []));
}
