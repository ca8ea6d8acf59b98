import { useState } from "react";
import type { VersionChoice } from "./version-list.tsx";

/** Whether a doc's history is open, and which version stands in the doc's place. */
export function useVersionHistory() {
  const [isOpen, setOpen] = useState(false);
  const [choice, setChoice] = useState<VersionChoice>();
  const [ask, setAsk] = useState(0);
  const [refreshKey, setRefreshKey] = useState(0);

  const show = (isShown: boolean) => {
    setOpen(isShown);
    setChoice(undefined);
  };
  return {
    isOpen,
    choice: isOpen ? choice : undefined,
    ask,
    refreshKey,
    show,
    choose: setChoice,
    /** Opens it with the question what to call the doc as it is. */
    askName: () => {
      show(true);
      setAsk((asked) => asked + 1);
    },
    /** A version is called otherwise now. */
    renamed: (name?: string | null) => {
      if (name !== undefined) setChoice((chosen) => chosen && { ...chosen, name });
      setRefreshKey((key) => key + 1);
    },
  };
}
