import { apply, type TextOp, transform } from "@quillmere/doc-text/text-operations.ts";
import type { DocOpFrame } from "@quillmere/schema/procedures/docs.ts";
import type { DocEdit } from "./api.ts";

/** Puts everybody's edits of one doc into one order. One that comes again lands once. */
export class TestServer {
  readonly landed: DocOpFrame[] = [];
  text: string;

  constructor(text: string) {
    this.text = text;
  }

  startOver(text: string): void {
    this.text = text;
    this.landed.length = 0;
  }

  land(principalId: string, { revision, op, clientOpId }: DocEdit): void {
    if (this.landed.some((known) => known.clientOpId === clientOpId)) return;
    const carried = this.landed
      .slice(revision)
      .reduce((mine: TextOp, other) => transform(other.op, mine)[1], op);
    this.text = apply(this.text, carried);
    this.landed.push({ revision: this.landed.length + 1, op: carried, principalId, clientOpId });
  }
}
