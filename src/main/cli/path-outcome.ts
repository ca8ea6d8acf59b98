/*
 * Holds the possible results of looking at or changing the PATH, and words each as a sentence for
 * the install's lines. The status decides which extra fields exist, so they can be read only after
 * narrowing on it.
 */
import type { Environment } from "@quillmere/computer/environment.ts";
import { shownPath } from "./install-paths.ts";

/** Whether new terminals find the installed command. `line` is what the person can add. */
export type PathOutcome =
  | { status: "on-path" | "added-user-path" }
  /** `rc` is the shell's start-up file. */
  | { status: "added" | "already"; rc: string }
  | { status: "other-first"; other: string; line: string }
  | { status: "not-changed"; line: string; windows?: true };

export function pathSentence(outcome: PathOutcome, env: Environment): string {
  // There is no default, so under strict null checks a new status without a case here is a type
  // error.
  switch (outcome.status) {
    case "on-path":
      return "Terminals already find the quillmere command.";
    case "added":
      return `Added it to your PATH in ${shownPath(outcome.rc, env)}. New terminals find it.`;
    case "added-user-path":
      return "Added it to your user PATH. New terminals find it.";
    case "already":
      return `${shownPath(outcome.rc, env)} already adds it to your PATH. New terminals find it.`;
    case "other-first":
      return `Your terminal runs another quillmere first (${shownPath(outcome.other, env)}), so your PATH was left as it is. Agents use the installed one.`;
    case "not-changed": {
      // `windows` is either true or absent. The line to run stands last, without a full stop, so
      // that it can be copied as it is.
      const how = outcome.windows
        ? "run this in PowerShell once"
        : "add this line to your shell's startup file";
      return `Your PATH was not changed. To use quillmere in a terminal, ${how}: ${outcome.line}`;
    }
  }
}
