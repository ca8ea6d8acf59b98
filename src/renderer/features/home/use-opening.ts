import { useEffect, useState } from "react";

/** Reads that answer within this time show no placeholder. */
const SHORT_MS = 150;

/** Whether a screen that waits for its first reads has only just been opened. */
export function useOpening(isWaiting: boolean): boolean {
  const [isOver, setOver] = useState(!isWaiting);
  if (!isWaiting && !isOver) setOver(true);
  useEffect(() => {
    const timer = setTimeout(() => setOver(true), SHORT_MS);
    return () => clearTimeout(timer);
  }, []);
  return isWaiting && !isOver;
}
