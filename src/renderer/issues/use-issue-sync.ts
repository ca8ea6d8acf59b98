import { useEffect } from "react";
import { useBridge, useShell } from "../shell/shell-context.ts";

/**
 * Brings in what teammates did to the team's issues while a screen with issues is open. Only Local has
 * to ask for it. `onChanged` is the same function for as long as the screen is.
 */
export function useIssueSync(onChanged: () => void): void {
  const { issues } = useBridge();
  const { ready, backend } = useShell();
  useEffect(() => {
    if (!ready || backend !== "local") return;
    let isWanted = true;
    issues.sync().then(
      ({ changed }) => {
        if (isWanted && changed) onChanged();
      },
      // The screen shows what the store has.
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [issues, ready, backend, onChanged]);
}
