import type { Bridge } from "../shared/bridge.ts";
import { IPC, type StreamFrame } from "../shared/channels.ts";
import type { BridgeScope } from "./bridge-scope.ts";

/** Opens streams. Each has its own listener and hears nothing after its last frame or its end. */
export function openStreams(
  { on, send }: Pick<BridgeScope, "on" | "send">,
  newStreamId: () => string,
): Bridge["api"]["stream"] {
  return (path, body, onFrame) => {
    const id = newStreamId();
    let isOpen = true;
    const end = () => {
      isOpen = false;
      off();
    };
    // Listening first, so that no frame can come too early.
    const off = on(IPC.apiStreamFrame, (frameId: string, frame: StreamFrame) => {
      if (frameId !== id || !isOpen) return;
      if (frame.kind !== "data") end();
      onFrame(frame);
    });
    send(IPC.apiStreamStart, id, path, body);
    return () => {
      if (!isOpen) return;
      end();
      send(IPC.apiStreamCancel, id);
    };
  };
}
