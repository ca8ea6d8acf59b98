import type { Node as RichNode } from "@tiptap/pm/model";
import { Selection } from "@tiptap/pm/state";

/** Where a doc's words begin. A divider before them would be selected, and gone with the first key. */
export const firstWords = (doc: RichNode): Selection =>
  Selection.findFrom(doc.resolve(0), 1, true) ?? Selection.atStart(doc);
