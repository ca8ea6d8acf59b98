import { useEffect, useEffectEvent } from "react";

/** The window raises this event for the screen on show; its detail is the command's name. */
const EVENT = "quillmere:command";

export type ShellCommand =
  "new-issue" | "next-needs-you" | "prev-needs-you" | "toggle-changes" | "find";

export function dispatchShellCommand(command: ShellCommand): void {
  window.dispatchEvent(new CustomEvent(EVENT, { detail: command }));
}

/** Runs the handler each time the command is raised while the calling screen is on show. */
export function useShellCommand(command: ShellCommand, handler: () => void): void {
  const run = useEffectEvent(handler);
  useEffect(() => {
    const listen = (event: Event) => {
      if (event instanceof CustomEvent && event.detail === command) run();
    };
    window.addEventListener(EVENT, listen);
    return () => window.removeEventListener(EVENT, listen);
  }, [command]);
}
