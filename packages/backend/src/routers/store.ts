import type { EventType } from "@quillmere/schema/events/types.ts";
import type { WriteContext } from "../context.ts";
import { forkSteps } from "../sessions/fork.ts";
import { noteSilence } from "../sessions/silence.ts";
import type { ActOptions, ActPayload } from "../store/act.ts";
import { logAnswer, logProposal, logQuestion } from "../wendrel/turn-log.ts";

export interface Act<Type extends EventType = EventType> {
  type: Type;
  payload: ActPayload<Type>;
  options?: ActOptions;
}

export const APPEND = "store.append";
export const KEEP_ANSWER = "store.keepAnswer";
export const SWEEP = "store.sweep";
export const LOG_QUESTION = "store.logQuestion";
export const LOG_ANSWER = "store.logAnswer";
export const LOG_PROPOSAL = "store.logProposal";

/** What the main thread asks of the writer for procedures of its own. No client reaches these. */
export const storeRouter = {
  reader: forkSteps.reader,
  writer: {
    ...forkSteps.writer,
    [APPEND]: (context: WriteContext, { type, payload, options }: Act) =>
      context.append(type, payload, options),
    [KEEP_ANSWER]: (_: WriteContext, answer: unknown) => answer,
    [SWEEP]: noteSilence,
    [LOG_QUESTION]: logQuestion,
    [LOG_ANSWER]: logAnswer,
    [LOG_PROPOSAL]: logProposal,
  },
};
