import { useState } from "react";
import { ipcSentence } from "../errors/sentence.ts";

/** One write at a time, and why the last one was refused. */
export function useAct(fallback: string) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  /** Answers whether it was done. */
  const run = async (act: () => Promise<unknown>): Promise<boolean> => {
    setBusy(true);
    setError(undefined);
    try {
      await act();
      return true;
    } catch (refusal) {
      setError(ipcSentence(refusal, fallback));
      return false;
    } finally {
      setBusy(false);
    }
  };
  return { isBusy, error, run, clear: () => setError(undefined) };
}
