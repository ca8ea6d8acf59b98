import { useEffect, useEffectEvent } from "react";

/** The window raises this event for the screen on show; its detail is the command's name. */
const EVENT = "quillmere:command";

export type ShellCommand =
  "new-issue" | "next-needs-you" | "prev-needs-you" | "toggle-changes" | "find";

let left: ShellCommand | undefined;

/** Answers whether a screen on show took the command. */
export function dispatchShellCommand(command: ShellCommand): boolean {
  return !window.dispatchEvent(new CustomEvent(EVENT, { detail: command, cancelable: true }));
}

/** Leaves a command for a screen that is about to open, or takes it back. */
export function leaveShellCommand(command: ShellCommand | undefined): void {
  left = command;
}

/** Runs the handler each time the command is raised while the calling screen is on show. */
export function useShellCommand(command: ShellCommand, handler: () => void): void {
  const run = useEffectEvent(handler);
  useEffect(() => {
    const listen = (event: Event) => {
      if (!(event instanceof CustomEvent) || event.detail !== command) return;
      event.preventDefault();
      run();
    };
    if (left === command) {
      left = undefined;
      run();
    }
    window.addEventListener(EVENT, listen);
    return () => window.removeEventListener(EVENT, listen);
  }, [command]);
}
