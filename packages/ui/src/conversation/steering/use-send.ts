import { useRef, useState } from "react";
import { codeOf } from "../../errors/failure.ts";
import { ipcSentence } from "../../errors/sentence.ts";

export interface Send {
  isBusy: boolean;
  /** Why the last send failed. */
  error?: string;
  /** The backend said no. Without its word, what was sent may have arrived. */
  isRefused: boolean;
  /** Sends unless something is on its way already. A failure without words reads as `fallback`. */
  send(write: () => Promise<unknown>, fallback: string): void;
}

/** One write at a time, and the sentence of the last that failed. */
export function useSend(): Send {
  const isOut = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const [isRefused, setRefused] = useState(false);
  const sendNow = async (write: () => Promise<unknown>, fallback: string) => {
    isOut.current = true;
    setBusy(true);
    setError(undefined);
    try {
      await write();
    } catch (failure) {
      const cause = failure instanceof Error ? (failure.cause ?? failure) : failure;
      setRefused(typeof codeOf(cause) === "string");
      setError(ipcSentence(failure, fallback));
    } finally {
      isOut.current = false;
      setBusy(false);
    }
  };
  return {
    isBusy,
    error,
    isRefused,
    send(write, fallback) {
      if (!isOut.current) void sendNow(write, fallback);
    },
  };
}
