import { messageOf } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { useDraft } from "../composer/use-draft.ts";
import { useSending } from "../composer/use-sending.ts";

export interface FormOptions<Filled> {
  draftKey: string;
  initial: Filled;
  /** Answers why it was refused; the form stays as it is then. */
  send: (filled: Filled) => Promise<string | null>;
}

/** What stands in a form, also after the page was left, until it has been taken or given up. */
export function useForm<Filled>({ draftKey, initial, send }: FormOptions<Filled>) {
  const [kept, keep] = useDraft(draftKey);
  const [error, setError] = useState<string>();
  // What the person left alone follows what others make of it meanwhile.
  const changed: Partial<Filled> = kept ? JSON.parse(kept) : {};
  const filled = { ...initial, ...changed };
  // Who has left the form and come back may have filled in something else by then.
  const forget = (text = kept) => keep((latest) => (latest === text ? "" : latest));
  const { isSending, send: follow } = useSending(draftKey, {
    onSent: ({ text }) => forget(text),
    onRefused: (refusal) => setError(messageOf(refusal)),
  });
  const sendOrThrow = async () => {
    const refusal = await send(filled);
    if (refusal !== null) throw new Error(refusal);
  };
  const submit = async () => {
    if (isSending) return;
    setError(undefined);
    await follow({ text: kept }, sendOrThrow());
  };
  /** While the form is on its way nothing changes: it would go with that. */
  const change = (part: Partial<Filled>) => {
    if (!isSending) keep(JSON.stringify({ ...changed, ...part }));
  };
  return { filled, change, isBusy: isSending, error, submit, forget };
}
