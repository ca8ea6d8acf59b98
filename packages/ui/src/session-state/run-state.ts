/** How a session stands, as pills, rails and filters name it. */
export const RUN_LABEL = {
  running: "Running",
  failed: "Failed",
  "left-open": "Left open",
  done: "Done",
  ended: "Ended",
  "never-started": "Did not run",
} as const;

export type RunState = keyof typeof RUN_LABEL;

/**
 * The same in a list of sessions, which is read for what runs and what waits: there a session that was
 * left open has ended like any other.
 */
export const ROW_LABEL = {
  ...RUN_LABEL,
  "left-open": RUN_LABEL.ended,
} as const satisfies Record<RunState, string>;
