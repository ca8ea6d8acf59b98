import type { Backend } from "../../shared/shell-state.ts";

/** Why no call can go out now. */
export function notReadySentence(backend: Backend): string {
  return backend === "local"
    ? "Quillmere Local is not set up on this device."
    : "Sign in to use this workspace.";
}
