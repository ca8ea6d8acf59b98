import { useCallback, useRef } from "react";

/** For a button that comes back once its form is gone: it gets the focus that went with the form. */
export function useOpener() {
  const hadFocus = useRef(false);
  const opener = useCallback((button: HTMLElement | null) => {
    if (hadFocus.current && document.activeElement === document.body) button?.focus();
    hadFocus.current = false;
  }, []);
  /** Called before the form goes. */
  const leaveForm = () => {
    hadFocus.current = document.activeElement !== document.body;
  };
  return { opener, leaveForm };
}
