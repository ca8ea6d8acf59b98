import { useCallback, useRef, useState } from "react";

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

/** A form that stands in the place of the button that opens it. */
export function useFormInPlace() {
  const [isOpen, setOpen] = useState(false);
  const { opener, leaveForm } = useOpener();
  return {
    isOpen,
    opener,
    open: () => setOpen(true),
    close: () => {
      leaveForm();
      setOpen(false);
    },
  };
}
