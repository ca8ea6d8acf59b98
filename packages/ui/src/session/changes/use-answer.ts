import { startTransition, useEffect, useState } from "react";

interface Settled<Answer> {
  read?: () => Promise<Answer>;
  /** The last good answer. A read that fails leaves it. */
  answer?: Answer;
  hasFailed: boolean;
}

/**
 * Reads anew whenever `read` is another function. The last answer stays until the next one is there;
 * one that comes after a newer read began is dropped.
 */
export function useAnswer<Answer>(read: (() => Promise<Answer>) | undefined) {
  const [settled, setSettled] = useState<Settled<Answer>>({ hasFailed: false });
  useEffect(() => {
    if (!read) return undefined;
    let isWanted = true;
    const settle = (next: (last: Settled<Answer>) => Settled<Answer>) => {
      // A long answer is drawn in steps that leave room for the person's keys.
      if (isWanted) startTransition(() => setSettled(next));
    };
    read().then(
      (answer) => settle(() => ({ read, answer, hasFailed: false })),
      () => settle(({ answer }) => ({ read, answer, hasFailed: true })),
    );
    return () => {
      isWanted = false;
    };
  }, [read]);
  const isReading = read !== undefined && settled.read !== read;
  return { answer: settled.answer, isReading, hasFailed: settled.hasFailed && !isReading };
}
