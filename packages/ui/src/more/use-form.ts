import { useState } from "react";
import { useDraft } from "../composer/use-draft.ts";

export interface FormOptions<Filled> {
  draftKey: string;
  initial: Filled;
  /** Answers why it was refused; the form stays as it is then. */
  send: (filled: Filled) => Promise<string | null>;
}

/** What stands in a form, also after the page was left, until it has been taken or given up. */
export function useForm<Filled>({ draftKey, initial, send }: FormOptions<Filled>) {
  const [kept, keep] = useDraft(draftKey);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const filled: Filled = kept ? JSON.parse(kept) : initial;
  // Who has left the form and come back may have filled in something else by then.
  const forget = () => keep((latest) => (latest === kept ? "" : latest));
  const submit = async () => {
    if (isBusy) return;
    setError(null);
    setBusy(true);
    const refusal = await send(filled);
    setBusy(false);
    setError(refusal);
    if (refusal === null) forget();
  };
  /** While the form is on its way nothing changes: it would go with that. */
  const change = (part: Partial<Filled>) => {
    if (!isBusy) keep(JSON.stringify({ ...filled, ...part }));
  };
  return { filled, change, isBusy, error, submit, forget };
}
