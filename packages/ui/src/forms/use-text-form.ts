import { messageOf } from "@quillmere/schema/words.ts";
import { type FormEvent, useState } from "react";
import { useMessage } from "../composer/use-message.ts";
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
  const [error, setError] = useState<string>();
  const isShown = useIsShown();
  const message = useMessage(draftKey, {
    onRefused: (failure) => setError(messageOf(failure)),
  });
  const { text, setText } = message;
  const sendOrThrow = async () => {
    if (await send(text)) return "taken";
    if (!isShown.current) throw new Error(REFUSED_MEANWHILE);
    return "refused";
  };
  const isOff = isBusy || message.isSending || text.trim() === "";
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isOff) return;
    setError(undefined);
    await message.send(sendOrThrow());
  };
  return { text, setText, error, isOff, submit };
}
