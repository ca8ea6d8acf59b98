import { useRef, useState } from "react";

export interface Send {
  isBusy: boolean;
  /** Why the last send failed. */
  error?: string;
  /** Sends unless something is on its way already. A failure without words reads as `fallback`. */
  send(write: () => Promise<unknown>, fallback: string): void;
}

/** One write at a time, and the sentence of the last that failed. */
export function useSend(): Send {
  const isOut = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const sendNow = async (write: () => Promise<unknown>, fallback: string) => {
    isOut.current = true;
    setBusy(true);
    setError(undefined);
    try {
      await write();
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || fallback);
    } finally {
      isOut.current = false;
      setBusy(false);
    }
  };
  return {
    isBusy,
    error,
    send(write, fallback) {
      if (!isOut.current) void sendNow(write, fallback);
    },
  };
}
