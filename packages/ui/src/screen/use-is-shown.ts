import { type RefObject, useEffect, useRef } from "react";

/** Whether the caller is still on screen, for what comes back after a wait. */
export function useIsShown(): RefObject<boolean> {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
