import { useEffect } from "react";
import type { Bridge } from "../../shared/bridge.ts";
import type { ShellState } from "../../shared/shell-state.ts";
import { useApi, useBridge, useShell } from "../shell/shell-context.ts";
import type { DesktopApi } from "./procedures.ts";

interface Source {
  start(): void;
  stop(): void;
}

/** What a source is made from. */
interface SourceHost {
  api: DesktopApi;
  bridge: Bridge;
  shell: ShellState;
}

/**
 * A hook that gives every view of a workspace one and the same source. It runs while a view shows it
 * and the workspace is in reach. Another backend, account or workspace has a new one.
 */
export function sharedSource<Shared extends Source>(
  make: (host: SourceHost) => Shared,
): () => Shared {
  const held = new WeakMap<DesktopApi, { generation: number; source: Shared; users: number }>();

  const holdOf = (host: SourceHost) => {
    const { api } = host;
    const { generation } = host.shell;
    const known = held.get(api);
    if (known?.generation === generation) return known;
    const made = { generation, source: make(host), users: 0 };
    held.set(api, made);
    return made;
  };

  return function useShared() {
    const shell = useShell();
    const hold = holdOf({ api: useApi(), bridge: useBridge(), shell });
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
