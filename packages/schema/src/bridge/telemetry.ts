/** The anonymous daily counts, for the person who decides about them. */
export interface TelemetryView {
  /** Whether this build ever sends them. */
  sends: boolean;
  on: boolean;
  /** The environment turns them off, so the person cannot turn them on. */
  lockedOff: boolean;
  /** What is sent, in words. */
  summary: string;
}
