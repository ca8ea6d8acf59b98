import { useEffect } from "react";
import type { ShellState } from "../../shared/shell-state.ts";
import { useApi, useShell } from "../shell/shell-context.ts";
import type { DesktopApi } from "./procedures.ts";

interface Source {
  start(): void;
  stop(): void;
}

/**
 * A hook that gives every view of a workspace one and the same source. It runs while a view shows it
 * and the workspace is in reach. Another backend, account or workspace has a new one.
 */
export function sharedSource<Shared extends Source>(
  make: (api: DesktopApi, shell: ShellState) => Shared,
): () => Shared {
  const held = new WeakMap<DesktopApi, { generation: number; source: Shared; users: number }>();

  const holdOf = (api: DesktopApi, shell: ShellState) => {
    const { generation } = shell;
    const known = held.get(api);
    if (known?.generation === generation) return known;
    const made = { generation, source: make(api, shell), users: 0 };
    held.set(api, made);
    return made;
  };

  return function useShared() {
    const shell = useShell();
    const hold = holdOf(useApi(), shell);
    useEffect(() => {
      if (!shell.ready) return;
      hold.users += 1;
      if (hold.users === 1) hold.source.start();
      return () => {
        hold.users -= 1;
        if (hold.users === 0) hold.source.stop();
      };
    }, [hold, shell.ready]);
    return hold.source;
  };
}
