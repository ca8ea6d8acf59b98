import type { EventEmitter } from "node:events";

/** What becomes known while a client looks for a new build and fetches it. */
export interface UpdateEvents {
  checking: [];
  available: [{ version: string }];
  none: [];
  progress: [{ percent: number }];
  downloaded: [{ version: string }];
  /** On a Mac a downloaded build must still be prepared; before that a quit installs nothing. */
  staged: [];
  error: [Error];
}

/** Finds, downloads and installs builds. A downloaded one is installed when the app ends. */
export interface UpdateClient extends Pick<EventEmitter<UpdateEvents>, "on"> {
  /** Settles when the feed was read; a build that it names goes on downloading. */
  check: () => Promise<void>;
  /** Ends the app and starts the downloaded build; a package once the system's installer is through. */
  installNow: () => void;
}
