import type { DocDetail, DocPresencePerson, DocRecord } from "@quillmere/schema/procedures/docs.ts";
import type { DocCaret } from "../others-carets.ts";
import type { TextSelection } from "../selection.ts";
import type { DocStreamState } from "../stream.ts";
import type { SaveState } from "./doc-saver.ts";

/** What the screen draws of an open doc. */
export interface DocView {
  state: DocStreamState;
  /** Everybody else who has the doc open. */
  people: readonly DocPresencePerson[];
  doc: DocRecord;
  text: string;
  /** Where the person's caret belongs in it after somebody else's edit. */
  selection: TextSelection;
  /** Everybody else's. */
  carets: readonly DocCaret[];
  /** The newest saved one that is known. */
  version: number;
  save: SaveState;
  /** An edit has been on its way for long. */
  isLate: boolean;
  /** For a moment after somebody saved by key. */
  isConfirmed: boolean;
  isReadOnly: boolean;
  /** Why nothing can be written until the doc is reloaded. */
  stale: string | undefined;
  /** The doc moved on, so that the saved one may be looked at beside the text on screen. */
  hasConflict: boolean;
  /** What the person wrote and the doc did not take, beside the doc as it is. No reason: it moved on. */
  review: { mine: string; theirs: DocDetail; reason?: string } | undefined;
  /** Why the last write failed. */
  error: string | undefined;
}
