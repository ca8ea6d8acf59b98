import { useShellCommand } from "@quillmere/ui/keyboard/shell-command.ts";
import { needsYouSessions } from "@quillmere/ui/sessions/needs-you.ts";
import { useRef } from "react";
import { useSharedSessionsController } from "../../sessions/sessions.ts";
import { useNavigate } from "../../shell/shell-context.ts";

/** Goes from one session that waits for the reader to the next, and round. Draws nothing. */
export function NeedsYouStepper() {
  const controller = useSharedSessionsController();
  const navigate = useNavigate();
  const last = useRef(-1);
  const step = (places: 1 | -1) => {
    const waiting = needsYouSessions(controller.getSnapshot().sessions);
    const { length } = waiting;
    const index = (((last.current + places) % length) + length) % length;
    const session = waiting[index];
    if (!session) return;
    last.current = index;
    navigate({ kind: "session", id: session.id });
  };
  useShellCommand("next-needs-you", () => step(1));
  useShellCommand("prev-needs-you", () => step(-1));
  return null;
}
