import type { TurnEvent } from "@quillmere/schema/assistant.ts";
import { isFields } from "@quillmere/ui/live/fields.ts";
import { type SendTurn, WendrelTurnError } from "@quillmere/ui/wendrel/conversation.ts";
import type { Bridge } from "../../../shared/bridge.ts";
import type { StreamFrame } from "../../../shared/channels.ts";

/** This machine's runtime id, if it has one. */
export type ThisRuntimeId = () => Promise<string | undefined>;

/** Turns of the assistant over the bridge. The backend's frames go on as they are. */
export function bridgeTurn({ api }: Pick<Bridge, "api">, thisRuntimeId: ThisRuntimeId): SendTurn {
  return async (request, onFrame, signal) => {
    const runtimeId = await thisRuntimeId();
    if (signal.aborted) return;
    const body = { ...request, ...(runtimeId && { thisRuntimeId: runtimeId }) };
    await new Promise<void>((resolve, reject) => {
      let hasBegun = false;
      const listen = (frame: StreamFrame) => {
        if (frame.kind === "data") {
          hasBegun = true;
          if (isTurnEvent(frame.value)) onFrame(frame.value);
          return;
        }
        signal.removeEventListener("abort", cancel);
        if (frame.kind === "error" && !hasBegun) reject(new WendrelTurnError(frame.message));
        else resolve();
      };
      const stop = api.stream("/wendrel/turn", body, listen);
      const cancel = () => {
        stop();
        resolve();
      };
      signal.addEventListener("abort", cancel, { once: true });
    });
  };
}

/** Frames come from our own backend, perhaps of a later version. */
const isTurnEvent = (value: unknown): value is TurnEvent =>
  isFields(value) && typeof value.type === "string";
