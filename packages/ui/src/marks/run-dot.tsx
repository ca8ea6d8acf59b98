import styles from "./run-dot.module.css";

/** What a state asks of the person; "open" stopped without a word. */
export type Tone = "run" | "wait" | "done" | "fail" | "open";

export interface RunDotProps {
  tone?: Tone;
  /** Something runs right now: the dot has a halo. */
  live?: boolean;
  /** Read out, and shown on hover. Leave it out where a word beside the dot says the same. */
  label?: string;
}

export function RunDot({ tone, live, label }: RunDotProps) {
  const look = { className: styles.dot, "data-tone": tone, "data-live": live || undefined };
  return label ? (
    <span {...look} role="img" aria-label={label} title={label} />
  ) : (
    <span {...look} />
  );
}
