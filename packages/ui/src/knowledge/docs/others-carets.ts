import { type TextOp, transformPosition } from "@quillmere/doc-text/text-operations.ts";
import type { DocOpFrame, DocPresencePerson } from "@quillmere/schema/procedures/docs.ts";
import { caretAfter, movedBy, type TextSelection } from "./selection.ts";

/** Landed edits that are remembered: a caret that was reported before them is not placed. */
export const LANDED_MAX = 500;

/** Somebody else's caret in the text on screen. */
export interface DocCaret extends TextSelection {
  principalId: string;
  label: string;
}

interface Other extends Partial<TextSelection> {
  label: string;
  /** The revision at which the caret was placed last; -1 when it never was. */
  at: number;
}

/** The text on screen: the server's at `revision`, with the person's own edits on top. */
interface Screen {
  text: string;
  revision: number;
  unacknowledged: readonly TextOp[];
}

/** Everybody else who has the doc open, and where they are in the text on screen. */
export class OthersCarets {
  readonly #others = new Map<string, Other>();
  /** The newest edits in the server's order, everybody's. */
  #landed: Pick<DocOpFrame, "revision" | "op">[] = [];

  get placed(): DocCaret[] {
    return [...this.#others].flatMap(([principalId, { label, anchor, head }]) =>
      anchor === undefined || head === undefined ? [] : { principalId, label, anchor, head },
    );
  }

  /** Takes the stream's list of them. Of an own edit and an older report, the edit tells where somebody is. */
  see(people: readonly DocPresencePerson[], screen: Screen): void {
    const present = new Set<string>();
    for (const { principalId, label, selection } of people) {
      present.add(principalId);
      const known = this.#others.get(principalId);
      const isNews = selection && (known?.at ?? -1) <= selection.revision;
      const placed = isNews && this.#place(selection, screen);
      const caret = placed ? { ...placed, at: selection.revision } : { at: -1, ...known };
      this.#others.set(principalId, { ...caret, label });
    }
    for (const id of this.#others.keys()) if (!present.has(id)) this.#others.delete(id);
  }

  /** Carries them through an edit of the text on screen. */
  carry(op: TextOp): void {
    for (const [id, other] of this.#others) {
      const { anchor, head } = other;
      if (anchor === undefined || head === undefined) continue;
      this.#others.set(id, { ...other, ...movedBy(op, { anchor, head }) });
    }
  }

  remember({ revision, op }: DocOpFrame): void {
    this.#landed = [...this.#landed, { revision, op }].slice(-LANDED_MAX);
  }

  /** Whoever wrote has their caret behind it. */
  placeWriter(principalId: string, op: TextOp, revision: number): void {
    const caret = caretAfter(op);
    if (caret === undefined) return;
    const label = this.#others.get(principalId)?.label ?? "";
    this.#others.set(principalId, { label, anchor: caret, head: caret, at: revision });
  }

  /** Where a selection in the server's text at a revision stands on screen, if that can be told. */
  #place(
    { anchor, head, revision }: TextSelection & { revision: number },
    screen: Screen,
  ): TextSelection | undefined {
    const since = this.#landed.filter((edit) => edit.revision > revision);
    if (revision > screen.revision || since.length !== screen.revision - revision) return undefined;
    const ops = [...since.map(({ op }) => op), ...screen.unacknowledged];
    const place = (position: number) =>
      Math.min(
        ops.reduce((at, op) => transformPosition(at, op), position),
        screen.text.length,
      );
    return { anchor: place(anchor), head: place(head) };
  }
}
