import { messageOf } from "@quillmere/schema/words.ts";
import type { Failure } from "@quillmere/ui/screen/screen-states.tsx";
import { useEffect, useEffectEvent, useState } from "react";
import { useShell } from "../shell/shell-context.ts";
import { desktopApiErrorCode } from "./procedures.ts";

/** A load that answers within this time shows no skeleton. */
const SLOW_MS = 150;

export interface ScreenData<Value> {
  /** Undefined until the value of this very key is there. */
  data: Value | undefined;
  /** A load has been out for long enough to show a skeleton. */
  slow: boolean;
  /** Why there is no data. While there is some, a failed reload keeps it. */
  failure: Failure | undefined;
  reload: () => void;
}

/**
 * Loads what a screen shows as soon as the workspace is ready, and anew with each key, generation and
 * `reload`. Without `load` there is nothing to load yet.
 */
export function useScreenData<Value>(
  load: (() => Promise<Value>) | undefined,
  key: string,
): ScreenData<Value> {
  const { ready, generation } = useShell();
  const [loaded, setLoaded] = useState<{ key: string; value: Value }>();
  const [failure, setFailure] = useState<Failure>();
  const [slow, setSlow] = useState(false);
  const [reloads, setReloads] = useState(0);
  const start = useEffectEvent(() => load?.());
  const canLoad = ready && load !== undefined;

  useEffect(() => {
    if (!canLoad) return;
    let isWanted = true;
    const ifWanted = (run: () => void) => isWanted && run();
    const timer = setTimeout(() => ifWanted(() => setSlow(true)), SLOW_MS);
    setFailure(undefined);
    start()
      ?.then(
        (value) => ifWanted(() => setLoaded({ key, value })),
        (error: unknown) => ifWanted(() => setFailure(failureOf(error))),
      )
      .finally(() => clearTimeout(timer));
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [canLoad, key, generation, reloads]);

  const data = loaded?.key === key ? loaded.value : undefined;
  return {
    data,
    slow,
    failure: data === undefined ? failure : undefined,
    reload: () => setReloads((count) => count + 1),
  };
}

function failureOf(error: unknown): Failure {
  const code = error instanceof Error && "code" in error ? error.code : desktopApiErrorCode(error);
  return {
    locked: code === "NOT_FOUND",
    message: messageOf(error),
  };
}
