import type { EventType } from "@quillmere/schema/events/types.ts";
import type { WriteContext } from "../context.ts";
import { noteSilence } from "../sessions/silence.ts";
import type { ActOptions, ActPayload } from "../store/acts.ts";

export interface Act<Type extends EventType = EventType> {
  type: Type;
  payload: ActPayload<Type>;
  options?: ActOptions;
}

export const APPEND = "store.append";
export const KEEP_ANSWER = "store.keepAnswer";
export const SWEEP = "store.sweep";

/** What the main thread asks of the writer for procedures of its own. No client reaches these. */
export const storeRouter = {
  writer: {
    [APPEND]: (context: WriteContext, { type, payload, options }: Act) =>
      context.append(type, payload, options),
    [KEEP_ANSWER]: (_: WriteContext, answer: unknown) => answer,
    [SWEEP]: noteSilence,
  },
};
