import type { Mark, Node as RichNode } from "@tiptap/pm/model";
import { SENTINELS } from "./sentinels.ts";

const DELIMITERS: Record<string, string> = {
  bold: "**",
  italic: "*",
  strike: "~~",
  underline: "++",
};

/** Puts backslashes into a piece of plain text. */
export type Escape = (text: string, isLineStart: boolean) => string;

export interface InlineForm {
  escaped: Escape;
  /** In a heading or a cell, where a line break would end it. */
  isOneLine: boolean;
  /** Whether what the editor has no form for is written as it stands. */
  hasLiterals: boolean;
  /**
   * For emphasis that touches other letters or emphasis, where the usual signs may count as text: it stands
   * inside of links, and slanted words have signs of their own.
   */
  isClose?: boolean;
}

/** The words of a block with their marks. */
export function inlineMarkdown(block: RichNode, form: InlineForm): string {
  const { escaped, isOneLine, hasLiterals, isClose = false } = form;
  const line = new InlineWriter(isClose ? { ...DELIMITERS, italic: "_" } : DELIMITERS);
  const { children } = block;
  children.forEach((node, index) => {
    const reach = (mark: Mark) =>
      isClose && isLink(mark) ? Number.POSITIVE_INFINITY : reachOf(mark, children, index);
    const marks = node.marks.filter(isDelimited).sort((one, other) => reach(other) - reach(one));
    if (isClose && linkOf(node) !== linkOf(children[index - 1])) line.setMarks([]);
    const isBare = isBareLink(node) && endsThere(children.slice(index + 1, index + 3));
    line.setMarks(isBare ? [] : marks);
    const isLineStart = !isOneLine && line.isAtLineStart;
    const text = isOneLine ? node.text?.replaceAll("\n", " ") : node.text;
    if (node.type.name === "docSession") line.add(`session:${node.attrs.sessionId}`);
    else if (text === undefined) line.addBreak(isOneLine || !isBeforeText(children, index));
    else if (hasMark(node, "code")) line.add(codeSpan(text));
    else if (isBare || (hasLiterals && hasMark(node, "docLiteral"))) line.add(text);
    else line.addText(escaped(text, isLineStart));
  });
  line.setMarks([]);
  return line.text;
}

/** A sentinel changes nothing about how a break is written. */
const isBeforeText = (nodes: readonly RichNode[], index: number) =>
  nodes.slice(index + 1).find(({ text }) => text?.replaceAll(SENTINELS, "") !== "")?.isText;

const isLink = ({ type }: Mark) => type.name === "link";
const isDelimited = (mark: Mark) => isLink(mark) || mark.type.name in DELIMITERS;
const linkOf = (node?: RichNode) => node?.marks.find(isLink);

/** An address reaches up to the next blank, over the signs of marks too, but for those of a sentence's end. */
function endsThere(next: readonly RichNode[]): boolean {
  const text = next.map((node) => {
    if (node.type.name === "hardBreak") return " ";
    return node.marks.some((mark) => isDelimited(mark) || mark.type.name === "code")
      ? "a"
      : (node.text ?? "a");
  });
  return /^[^\s<\p{L}\p{N}/]*(?:[\s<]|$)/u.test(text.join(""));
}

const hasMark = (node: RichNode, name: string) => node.marks.some(({ type }) => type.name === name);

/** The index of the first node after `from` that lacks the mark: what reaches farther goes outside. */
function reachOf(mark: Mark, nodes: readonly RichNode[], from: number): number {
  const end = nodes.findIndex((node, index) => index > from && !mark.isInSet(node.marks));
  return end < 0 ? nodes.length : end;
}

/** Whether a link is an address that readers of Markdown link by themselves. */
export function isBareLink({ marks, text: words = "" }: RichNode): boolean {
  const link = marks.find(isLink);
  if (!link || marks.length > 1 || link.attrs.title) return false;
  const text = words.replaceAll(SENTINELS, "");
  const { href } = link.attrs;
  if (/^https?:\/\//.test(text)) return href === text;
  return href === `http://${text}` ? text.startsWith("www.") : href === `mailto:${text}`;
}

/** Between more backticks than it holds in a row. */
function codeSpan(text: string): string {
  const inside = [...text.matchAll(/`+/g)].map(([ticks]) => ticks.length);
  const fence = "`".repeat(Math.max(0, ...inside) + 1);
  const needsBlanks = /^`|`$|^ .*[^ ].* $/.test(text);
  return needsBlanks ? `${fence} ${text} ${fence}` : fence + text + fence;
}

function addressOf({ attrs }: Mark): string {
  const href = String(attrs.href ?? "");
  const title = attrs.title ? ` "${String(attrs.title).replaceAll(/["\\]/g, "\\$&")}"` : "";
  return (/[\s()<>]/.test(href) ? `<${href}>` : href) + title;
}

const BREAK_END = /(?:<br>| {2}\n)$/;
const BLANK_END = /(?:\s|<br>)+$/;

/** Marks begin and end at words, never at a blank: "** bold**" would stay as it is. */
class InlineWriter {
  readonly #delimiters: Record<string, string>;
  #done = "";
  /** The last words and the blanks behind them. Whoever looked at all of a long text each time would be slow. */
  #end = "";
  #open: Mark[] = [];
  /** These open with the next word. */
  #waiting: Mark[] = [];

  constructor(delimiters: Record<string, string>) {
    this.#delimiters = delimiters;
  }

  get text(): string {
    return this.#done + this.#end;
  }

  get isAtLineStart(): boolean {
    return this.#end === "" || this.#end.endsWith("\n");
  }

  setMarks(marks: readonly Mark[]): void {
    const end = this.#open.findIndex((open) => !open.isInSet(marks));
    if (end >= 0) this.#close(end);
    this.#waiting = marks.filter((mark) => !mark.isInSet(this.#open));
  }

  /** Two blanks at a line's end break it only between words. */
  addBreak(needsTag: boolean): void {
    this.#end += needsTag || !this.#end.trimEnd() ? "<br>" : "  \n";
  }

  addText(text: string): void {
    const [blanks = ""] = /^\s*/.exec(text) ?? [];
    if (!BREAK_END.test(this.#end)) this.#end += blanks;
    if (blanks.length < text.length) this.add(text.slice(blanks.length));
  }

  add(text: string): void {
    if (text.replace(BLANK_END, "")) {
      this.#done += this.#end;
      this.#end = "";
    }
    for (const mark of this.#waiting) this.#end += this.#delimiters[mark.type.name] ?? "[";
    this.#open.push(...this.#waiting);
    this.#waiting = [];
    this.#end += text;
  }

  #close(from: number): void {
    const words = this.#end.replace(BLANK_END, "");
    const blanks = this.#end.slice(words.length);
    const ends = this.#open
      .splice(from)
      .reverse()
      .map((mark) => this.#delimiters[mark.type.name] ?? `](${addressOf(mark)})`);
    this.#end = words + ends.join("") + blanks;
  }
}
