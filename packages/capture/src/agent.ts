import type { Source } from "./source.ts";

/** An agent on this computer, with everything it has written. */
export interface Agent {
  id: string;
  /** The folders it writes to. Some may not be there yet. */
  places: readonly string[];
  find(): Promise<FoundSources>;
  /** What a change at a path may have touched. */
  at(path: string): Promise<Source[]>;
}

interface FoundSources {
  sources: Source[];
  /** Folders to watch. */
  folders: string[];
}
