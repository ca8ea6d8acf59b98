/** How a session stands, in the words that every list uses. */
export const RUN_LABEL = {
  running: "Running",
  failed: "Failed",
  "left-open": "Left open",
  done: "Done",
  ended: "Ended",
  "never-started": "Did not run",
} as const;

export type RunState = keyof typeof RUN_LABEL;
