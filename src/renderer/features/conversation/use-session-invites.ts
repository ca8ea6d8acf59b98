import { useState } from "react";
import { inviteCommand } from "../../../shared/invite-command.ts";
import { useBridge, useShell } from "../../shell/shell-context.ts";

/**
 * Lines such as "/invite Ben", which bring people into a session on Local. They never reach the agent;
 * what the last one did stays as the note.
 */
export function useSessionInvites(sessionId: string, title: string) {
  const { sessionInvites } = useBridge();
  const { backend } = useShell();
  const [note, setNote] = useState<string>();
  return {
    note,
    isInvite: (text: string) => backend === "local" && inviteCommand(text) !== undefined,
    /** A refusal is thrown, so that the line stays where it was typed. */
    invite: async (text: string) => {
      const { ok, message } = await sessionInvites.command(sessionId, text, title);
      if (!ok) throw new Error(message);
      setNote(message);
    },
  };
}
