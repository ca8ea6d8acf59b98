import { useEffect, useEffectEvent, useState } from "react";

/** Runs at once, and again whenever the answer is called. Who is overtaken or gone is not current. */
export function useAttempts(run: (isCurrent: () => boolean) => Promise<void>): () => void {
  const [attempt, setAttempt] = useState(0);
  const start = useEffectEvent(run);
  useEffect(() => {
    let isCurrent = true;
    void start(() => isCurrent);
    return () => {
      isCurrent = false;
    };
  }, [attempt]);
  return () => setAttempt((before) => before + 1);
}
