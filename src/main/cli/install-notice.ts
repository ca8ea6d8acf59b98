/*
 * Turns the outcome of an install into words for a person, as a notice with a tone or as the text
 * of a message box. A failure is dealt with first, then the action, and only then the PATH result.
 * The message box builds on the notice and uses the outcome's own lines where there is none.
 */
import type { Environment } from "@quillmere/computer/environment.ts";
import type { InstallNotice } from "@quillmere/schema/bridge/cli-install.ts";
import type { CliInstallOutcome } from "./install-cli.ts";
import { shownPath } from "./install-paths.ts";

/** What the person should know after an install; nothing when it left things as they were. */
export function cliNotice(outcome: CliInstallOutcome, env: Environment): InstallNotice | undefined {
  if (!outcome.ok) {
    // Ends the reason with exactly one full stop, whether it had none, one or several, because
    // another sentence follows.
    const reason = outcome.message.replace(/\.*$/, ".");
    const text = `${reason} To try again, choose Install quillmere command in the Quillmere menu.`;
    return { tone: "failed", text };
  }
  if (outcome.action === "kept-other" || outcome.action === "absent") return undefined;
  const { path } = outcome;
  const installed = `The quillmere command is installed at ${shownPath(outcome.bin, env)}`;
  // `path` is missing when the PATH step was not asked for. That case shares the default with the
  // statuses where new terminals find the command.
  switch (path?.status) {
    case "other-first": {
      const other = shownPath(path.other, env);
      const text = `${installed}, but your terminal runs another one first (${other}), so your PATH was left as it is.`;
      return { tone: "attention", text };
    }
    case "not-changed": {
      const text = path.windows
        ? `${installed}. Your PATH was not changed. To use it in a terminal, run this in PowerShell once:`
        : `${installed}. Your PATH was not changed (QUILLMERE_NO_MODIFY_PATH). To use it in a terminal, add this line to your shell's startup file:`;
      // The text already introduces the command, so the label is empty and menuInstallReport
      // prints the command alone.
      return { tone: "attention", text, steps: [{ label: "", command: path.line }] };
    }
    default: {
      const text = "The quillmere command is installed. Open a new terminal to use it.";
      return { tone: "ok", text };
    }
  }
}

export interface MenuInstallReport {
  failed: boolean;
  message: string;
  detail: string;
}

/** The same as the text of a message box. */
export function menuInstallReport(outcome: CliInstallOutcome, env: Environment): MenuInstallReport {
  if (!outcome.ok) {
    const message = "The quillmere command was not installed.";
    return { failed: true, message, detail: outcome.message };
  }
  // For "kept-other" there is no notice, so the message becomes the line that says why the copy
  // stayed.
  const notice = cliNotice(outcome, env);
  const message =
    notice?.text ??
    outcome.lines[0] ??
    "The quillmere command is installed. Open a new terminal to use it.";
  const steps = notice?.steps?.map(({ label, command }) =>
    label === "" ? command : `${label}\n    ${command}`,
  );
  // Drops the line that already serves as the message, so the box does not say it twice.
  const detail = [...(steps ?? []), ...outcome.lines].filter(
    (line) => line !== "" && line !== message,
  );
  return { failed: false, message, detail: detail.join("\n") };
}
