import type { FormEvent } from "react";
import { withoutSent } from "../composer/drafts.ts";
import { useDraft } from "../composer/use-draft.ts";
import { useSending } from "../composer/use-sending.ts";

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
  const sending = useSending(draftKey, {
    onSent: (sent, isTaken) => {
      if (isTaken) setText((now) => withoutSent(now, sent.text));
    },
    onRefused: () => {}, // the host tells
  });
  const isOff = isBusy || sending.isSending || text.trim() === "";
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!isOff) await sending.send({ text }, send(text));
  };
  return { text, setText, isOff, submit };
}
