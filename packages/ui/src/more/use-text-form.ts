import type { FormEvent } from "react";
import { withoutSent } from "../composer/drafts.ts";
import { useDraft } from "../composer/use-draft.ts";

interface TextForm {
  /** The place of a half-written text. */
  draftKey: string;
  isBusy: boolean;
  /** Answers whether the text was taken. */
  send: (text: string) => Promise<boolean>;
}

/** A form of one text, which leaves its field once it was taken. What was typed since stays. */
export function useTextForm({ draftKey, isBusy, send }: TextForm) {
  const [text, setText] = useDraft(draftKey);
  const isOff = isBusy || text.trim() === "";
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!isOff && (await send(text))) setText((now) => withoutSent(now, text));
  };
  return { text, setText, isOff, submit };
}
