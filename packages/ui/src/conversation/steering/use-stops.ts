import { useSend } from "./use-send.ts";

export interface Stops {
  error?: string;
  onStop?: () => void;
  onStopBackground?: (jobs: string[]) => void;
}

/** The two ways to stop something, one at a time. */
export function useStops(
  stop: (() => Promise<unknown>) | undefined,
  stopBackground: ((jobs: string[]) => Promise<unknown>) | undefined,
): Stops {
  const { error, send } = useSend();
  return {
    error,
    onStop: stop && (() => send(stop, "Could not stop the run. Try again.")),
    onStopBackground:
      stopBackground &&
      ((jobs) =>
        send(() => stopBackground(jobs), "Could not stop the background jobs. Try again.")),
  };
}
