/** What the page host gives the bridge script. The page itself sees only what is exposed. */
export interface BridgeScope {
  /** The background process answers each channel with what its member of the bridge says. */
  request: <Answer>(channel: string, ...args: unknown[]) => Promise<Answer>;
  send: (channel: string, ...args: unknown[]) => void;
  /** Answers what removes exactly this listener. */
  on: <Args extends unknown[]>(channel: string, listener: (...args: Args) => void) => () => void;
  startArguments: string[];
  platform: string;
}
