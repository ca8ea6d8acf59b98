import type { Bridge } from "../../shared/bridge.ts";
import type { DesktopApi } from "./procedures.ts";

export interface LiveChannel {
  api: Pick<DesktopApi, "mutate">;
  stream: Bridge["api"]["stream"];
  /** As a ticket names it: "session:<id>". */
  channel: string;
  /** The only event that is heard. */
  event: string;
  reconnectMs?: number;
}

interface Hearing {
  hear: (data: string) => void;
  /** What was heard holds no more. */
  lost: () => void;
}

const RECONNECT_MS = 2_000;

/** Hears what a backend tells of its own accord. Answers what ends it; until then it comes back by itself. */
export function followChannel(
  { api, stream, channel, event, reconnectMs = RECONNECT_MS }: LiveChannel,
  { hear, lost }: Hearing,
): () => void {
  let isStopped = false;
  let stop: (() => void) | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;

  const startOver = () => {
    stop = undefined;
    if (isStopped) return;
    lost();
    retry = setTimeout(() => void open(), reconnectMs);
  };
  const open = async () => {
    try {
      const { ticket } = await api.mutate("realtime.ticket", { channel });
      if (isStopped) return;
      stop = stream("/realtime/stream", { ticket }, (frame) => {
        if (frame.kind !== "data") return startOver();
        const told: Record<string, unknown> = Object(frame.value);
        if (!isStopped && told.event === event && typeof told.data === "string") hear(told.data);
      });
    } catch {
      startOver();
    }
  };

  void open();
  return () => {
    isStopped = true;
    clearTimeout(retry);
    stop?.();
  };
}
