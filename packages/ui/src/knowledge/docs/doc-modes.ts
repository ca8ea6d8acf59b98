import type { SessionDocMode } from "@quillmere/schema/events/docs.ts";

interface ModeWords {
  label: string;
  hint: string;
  /** Beside a doc's title. */
  short: string;
}

/** How an agent gets a doc. */
export const DOC_MODES: Record<SessionDocMode, ModeWords> = {
  on_demand: {
    label: "On demand",
    hint: "The agent is told the doc exists and reads it when it is relevant.",
    short: "On demand",
  },
  always: {
    label: "Always in context",
    hint: "The agent gets the whole doc at the start, and now if it is running.",
    short: "Always",
  },
};

/** Said wherever a doc can be deleted. */
export const DELETE_DOC_BODY =
  "It leaves Knowledge, every session it is attached to, and its links. Pages under it move up a level.";
