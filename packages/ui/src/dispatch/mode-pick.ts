import { harnessHasMode } from "@quillmere/schema/permission-modes.ts";

/** A person's choice of a permission mode. */
export interface ModePick {
  /** A mode's name means something to this harness alone. */
  harness: string;
  /** None: the machine's mode for the repository. */
  mode?: string;
}

/**
 * A run asks for "auto" by name, so that an approval of its repository in another mode does not decide
 * silently.
 */
const initialPermissionMode = (harness: string | undefined): string | undefined =>
  harness !== undefined && harnessHasMode(harness, "auto") ? "auto" : undefined;

export const chosenPermissionMode = (
  pick: ModePick | undefined,
  harness: string | undefined,
): string | undefined =>
  pick && pick.harness === harness ? pick.mode : initialPermissionMode(harness);
