import type { TeamKeyState } from "../setup-checklist.ts";

/** How the text of every team key begins. */
export const TEAM_KEY_MARKER = "quillmere:team-key:1:";

/** The team keys of this computer, and what each repository needs. */
export interface TeamKeysView {
  keys: string[];
  repositories: RepositoryKeyState[];
}

export interface RepositoryKeyState {
  path: string;
  name: string;
  /** The name of the key that the repository uses. */
  key: string | null;
  /** This computer holds that key. */
  held: boolean;
  /** There is a git remote to share through. */
  remote: boolean;
  /** Why the repository could not be read. */
  error: string | null;
  /** The tool's line when sharing is off in the repository. */
  sharingOff: string | null;
  /** Where the automatic key stands. The fields below come with it. */
  keyStatus?: TeamKeyState;
  keyId?: string | null;
  keyMadeBy?: string | null;
  /** Teammates' devices that were asked for the key, and those still to be asked. */
  devicesOnline?: number | null;
  devicesOffline?: number | null;
}
