/** Queued writes of an account that is not signed in now. They wait for their owner. */
export interface ParkedGroup {
  /** The account's user id. */
  owner: string;
  name: string | null;
  count: number;
  /** When the oldest was queued. */
  oldestAt: string;
}

/** Queued writes that the service refused for good. */
export interface RefusedWrites {
  count: number;
  /** Each once, as sentences; the first few. */
  reasons: string[];
}
