import type { FormEvent } from "react";
import { useDraft } from "../composer/use-draft.ts";

interface TextForm {
  /** The place of a half-written text. */
  draftKey: string;
  isBusy: boolean;
  /** Answers whether the text was taken. */
  send: (text: string) => Promise<boolean>;
}

/** A form of one text, which leaves its field once it was taken. */
export function useTextForm({ draftKey, isBusy, send }: TextForm) {
  const [text, setText] = useDraft(draftKey);
  const isOff = isBusy || text.trim() === "";
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!isOff && (await send(text))) setText("");
  };
  return { text, setText, isOff, submit };
}
