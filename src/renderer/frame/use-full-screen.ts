import { useEffect, useState } from "react";
import { useBridge } from "../shell/shell-context.ts";

export function useFullScreen(): boolean {
  const { window } = useBridge();
  const [pushed, setPushed] = useState<boolean>();
  useEffect(() => {
    const end = window.onFullScreen(setPushed);
    // What was pushed while the question was on its way is newer than its answer.
    window.isFullScreen().then(
      (answer) => setPushed((now) => now ?? answer),
      () => {},
    );
    return end;
  }, [window]);
  return pushed ?? false;
}
