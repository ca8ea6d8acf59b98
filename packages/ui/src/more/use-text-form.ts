import { messageOf } from "@quillmere/schema/words.ts";
import { type FormEvent, useState } from "react";
import { withoutSent } from "../composer/drafts.ts";
import { useDraft } from "../composer/use-draft.ts";
import { useSending } from "../composer/use-sending.ts";
import { useIsShown } from "../screen/use-is-shown.ts";

const REFUSED_MEANWHILE = "This did not work while you were elsewhere. Try again.";

interface TextForm {
  /** The place of a half-written text. */
  draftKey: string;
  isBusy: boolean;
  /** Answers whether the text was taken. The host tells why not, to whoever is still there. */
  send: (text: string) => Promise<boolean>;
}

/** A form of one text, which leaves its field once it was taken. What was typed since stays. */
export function useTextForm({ draftKey, isBusy, send }: TextForm) {
  const [text, setText] = useDraft(draftKey);
  const [error, setError] = useState<string>();
  const isShown = useIsShown();
  const sending = useSending(draftKey, {
    onSent: (sent, isTaken) => {
      if (isTaken) setText((now) => withoutSent(now, sent.text));
    },
    onRefused: (failure) => setError(messageOf(failure)),
  });
  const sendOrThrow = async () => {
    const isTaken = await send(text);
    if (!isTaken && !isShown.current) throw new Error(REFUSED_MEANWHILE);
    return isTaken;
  };
  const isOff = isBusy || sending.isSending || text.trim() === "";
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isOff) return;
    setError(undefined);
    await sending.send({ text }, sendOrThrow());
  };
  return { text, setText, error, isOff, submit };
}
