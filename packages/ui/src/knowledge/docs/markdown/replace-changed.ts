import { lcsSteps } from "@quillmere/changes/lcs.ts";
import { Fragment, type Node as RichNode } from "@tiptap/pm/model";
import { AttrStep, ReplaceStep, type Step, type Transform } from "@tiptap/pm/transform";
import { isTableCell } from "./table-cells.ts";
import { blockMarkdown } from "./writer.ts";

/**
 * Makes a doc say what another one says that was read from Markdown. Each block changes for itself and
 * only where it differs, so a caret in any other stays where it is. Markdown cannot hold every blank that was
 * just typed, such as one at the end of a cell: with `keepsBlanks` those outlive other people's edits.
 */
export function replaceChanged(change: Transform, next: RichNode, keepsBlanks = true): void {
  // From the end, so that the places of the others stay.
  for (const step of stepsIn(change.doc, next, 0, keepsBlanks).reverse()) {
    // Both were cut at the same depths. `replace` would look for a place of its own, as in a new column.
    const { failed } = change.maybeStep(step);
    if (failed && step instanceof ReplaceStep) change.replace(step.from, step.to, step.slice);
  }
}

/** `start` is where the first child of `mine` stands. */
function stepsIn(mine: RichNode, read: RichNode, start: number, keepsBlanks: boolean): Step[] {
  let at = start;
  return stretchesOf(mine.children, read.children).flatMap(({ old, fresh }) => {
    const from = at;
    at += sizeOf(old);
    if (old.length !== fresh.length) return smallest(old, read.copy(Fragment.from(fresh)), from);
    let place = from;
    return old.flatMap((block, index) => {
      const other = fresh[index] ?? block;
      const begin = place;
      place += block.nodeSize;
      if (saySame(block, other)) return [];
      if (!block.isTextblock && block.type === other.type) {
        const attributes = Object.entries(other.attrs)
          .filter(([name, value]) => block.attrs[name] !== value)
          .map(([name, value]) => new AttrStep(begin, name, value));
        return [...attributes, ...stepsIn(block, other, begin + 1, keepsBlanks)];
      }
      const hasMargins = keepsBlanks && block.type === other.type;
      const kept = hasMargins ? withMargins(block, other, isTableCell(mine)) : other;
      return smallest([block], read.copy(Fragment.from(kept)), begin);
    });
  });
}

const sizeOf = (nodes: readonly RichNode[]) =>
  nodes.reduce((size, node) => size + node.nodeSize, 0);

interface Stretch {
  old: RichNode[];
  fresh: RichNode[];
}

/** What stands for what: first the blocks that say the same, then lists, tables and the like between them. */
function stretchesOf(own: readonly RichNode[], blocks: readonly RichNode[]): Stretch[] {
  const most = Math.min(own.length, blocks.length);
  let start = 0;
  while (start < most && saySame(own[start], blocks[start])) start += 1;
  let end = 0;
  while (end < most - start && saySame(own.at(-1 - end), blocks.at(-1 - end))) end += 1;
  const middle = {
    old: own.slice(start, own.length - end),
    fresh: blocks.slice(start, blocks.length - end),
  };
  const changed = aligned(middle, gist).flatMap((stretch) =>
    stretch.old.length === stretch.fresh.length ? [stretch] : aligned(stretch, kind),
  );
  // Known to say the same: nobody needs to compare them once more.
  const same = own.slice(0, start);
  return [{ old: same, fresh: same }, ...changed];
}

/** Cut where both have a block of the same name. */
function aligned({ old, fresh }: Stretch, nameOf: (node: RichNode) => string): Stretch[] {
  const stretches: Stretch[] = [];
  let between: Stretch = { old: [], fresh: [] };
  const left = { old: [...old], fresh: [...fresh] };
  for (const step of lcsSteps(old.map(nameOf), fresh.map(nameOf))) {
    const next = {
      old: step === "new" ? [] : left.old.splice(0, 1),
      fresh: step === "old" ? [] : left.fresh.splice(0, 1),
    };
    if (step === "both") {
      stretches.push(between, next);
      between = { old: [], fresh: [] };
    } else {
      between.old.push(...next.old);
      between.fresh.push(...next.fresh);
    }
  }
  return [...stretches, between];
}

/** Paragraphs and items are too alike to stand for each other. */
const kind = ({ type, textContent }: RichNode) =>
  type.name !== "paragraph" && type.isInGroup("block") ? type.name : `"${textContent}"`;

function saySame(mine?: RichNode, read?: RichNode): boolean {
  return mine !== undefined && read !== undefined && (mine.eq(read) || gist(mine) === gist(read));
}

/** An item or a cell has no Markdown of its own. */
function gist(node: RichNode): string {
  if (node.type.isInGroup("block")) return blockMarkdown(node).trimStart();
  return JSON.stringify([node.type.name, node.attrs, ...node.children.map(gist)]);
}

/** Between the first and the last difference. */
function smallest(old: readonly RichNode[], fresh: RichNode, at: number): Step[] {
  const content = Fragment.from([...old]);
  const start = content.findDiffStart(fresh.content);
  const ends = content.findDiffEnd(fresh.content);
  if (start === null || !ends) return [];
  // Repeated text at both edges of a change counts for either.
  const overlap = Math.max(0, start - Math.min(ends.a, ends.b));
  const slice = fresh.slice(start, ends.b + overlap);
  return [new ReplaceStep(at + start, at + ends.a + overlap, slice)];
}

/**
 * The blanks around the words, where Markdown has lost them: in front of them, and at the end of a cell. They
 * go when other words stand beside them now.
 */
function withMargins(mine: RichNode, read: RichNode, isInCell: boolean): RichNode {
  if (read.type.spec.code) return read;
  const blank = (text: string, node: RichNode | null) =>
    text ? Fragment.from(mine.type.schema.text(text, node?.marks)) : Fragment.empty;
  const [first, last] = [mine.firstChild, mine.lastChild];
  const [, before = "", word = ""] = /^([^\S\n]+)(\S+)/.exec(first?.text ?? "") ?? [];
  const [, end = "", after = ""] = /(\S+)([^\S\n]+)$/.exec(last?.text ?? "") ?? [];
  const isFirst = read.firstChild?.text?.startsWith(word);
  const isLast = isInCell && end && read.lastChild?.text?.endsWith(end);
  const words = isLast ? read.content.append(blank(after, last)) : read.content;
  return read.copy(isFirst ? blank(before, first).append(words) : words);
}
