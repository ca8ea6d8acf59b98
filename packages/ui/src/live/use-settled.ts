import { useEffect, useState } from "react";

/** A value that changes with every key press, as it was at the last pause. Without a pause it is as it is. */
export function useSettled<Value>(value: Value, pauseMs: number): Value {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), pauseMs);
    return () => clearTimeout(timer);
  }, [value, pauseMs]);
  return pauseMs > 0 ? settled : value;
}
