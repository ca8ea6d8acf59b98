import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useBridge } from "../../shell/shell-context.ts";

const PACE_MS = 2_000;

/**
 * Whether a run that was asked for waits until the person allows it on this computer: they may have put
 * the question off.
 */
export function useWaitsForYes(sessionId: string, isStarting: boolean): boolean {
  const { runtime } = useBridge();
  const { data } = useScreenData(isStarting ? () => runtime.status() : undefined, "machine", {
    pace: PACE_MS,
  });
  return isStarting && (data?.awaiting.includes(sessionId) ?? false);
}
