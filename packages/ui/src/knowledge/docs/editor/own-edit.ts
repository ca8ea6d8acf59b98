import type { TextSelection } from "../selection.ts";

/** What the person changed in an editor. */
export interface OwnEdit {
  /** The doc's whole new Markdown. */
  text: string;
  /** What stood there before. */
  before: string;
  /** Where both don't tell the place of the change. */
  selection?: TextSelection;
  /** The same for all that an input method makes of one word: that is one step to take back. */
  composition?: number;
}
