import type { Editor } from "@tiptap/core";
import { type RefObject, useCallback, useRef, useState } from "react";
import { type Mention, mentionAt } from "../references/mention.ts";
import type { RefChoice } from "../references/ref-search.ts";
import { usePicker } from "../references/use-picker.ts";

/** Stands for a chip or a line break in a block's text, so that places in both agree. */
const NO_TEXT = "\u{FFFC}";
const PICKER_WIDTH = 340;

interface OpenMention extends Mention {
  /** Under the "@", from the left of the box around the text and from the top of the caret's block. */
  place: { left: number; marginTop: number };
}

/** The "@" being typed in the rich text, and the picker that follows it. */
export function useRichMention(box: RefObject<HTMLElement | null>) {
  const [mention, setMention] = useState<OpenMention>();
  const isOpen = useRef(false);
  const dismissed = useRef<number>(undefined);
  const show = (next: OpenMention | undefined) => {
    // Nearly every key finds none, as the one before it: nothing is to be drawn anew for that.
    if (next || isOpen.current) setMention(next);
    isOpen.current = next !== undefined;
  };
  const close = () => show(undefined);
  const current = useRef<Editor>(undefined);

  const track = (editor: Editor) => {
    current.current = editor;
    const found = mentionIn(editor);
    if (found === undefined) dismissed.current = undefined;
    if (!found || found.start === dismissed.current) return close();
    show({ ...found, place: placeIn(editor, found.start, box.current) });
  };
  const pick = ({ kind, insert }: RefChoice) => {
    const editor = current.current;
    if (!editor || !mention) return;
    const name =
      kind === "issue"
        ? { type: "text", text: insert }
        : { type: "docSession", attrs: { sessionId: insert.slice("session:".length) } };
    const range = { from: mention.start, to: editor.state.selection.from };
    const content = [name, { type: "text", text: " " }];
    editor.chain().focus().insertContentAt(range, content).run();
    close();
  };
  const dismiss = () => {
    dismissed.current = mention?.start;
    close();
  };
  const { list, press } = usePicker({ mention, onPick: pick, onDismiss: dismiss });

  /** Begins a mention at the caret, apart from the word before it. */
  const include = useCallback((editor: Editor) => {
    if (!editor.isEditable) return;
    dismissed.current = undefined;
    const before = textBefore(editor).slice(-1);
    editor
      .chain()
      .focus()
      .insertContent(/\S/.test(before) ? " @" : "@")
      .run();
  }, []);
  return { mention, list, track, press, include, close };
}

function textBefore({ state }: Editor): string {
  const { $from } = state.selection;
  return $from.parent.textBetween(0, $from.parentOffset, undefined, NO_TEXT);
}

/** Null where no mention can be; nothing where there is none. */
function mentionIn(editor: Editor): Mention | null | undefined {
  const { empty, $from, from } = editor.state.selection;
  if (!empty || !$from.parent.isTextblock || $from.parent.type.spec.code) return null;
  const before = textBefore(editor);
  const found = mentionAt(before, before.length);
  return found && { ...found, start: from - before.length + found.start };
}

function placeIn(editor: Editor, start: number, box: HTMLElement | null) {
  try {
    const at = editor.view.coordsAtPos(start);
    const around = box?.getBoundingClientRect() ?? new DOMRect();
    const block = box?.querySelector("[data-caret]")?.getBoundingClientRect() ?? around;
    const most = Math.max(0, around.width - PICKER_WIDTH);
    return { left: Math.min(at.left - around.left, most), marginTop: at.bottom - block.top };
  } catch {
    // The text is not laid out yet.
    return { left: 0, marginTop: 0 };
  }
}
