import { z } from "zod";
import type { AttentionStatus } from "./attention.ts";
import { firstName } from "./words.ts";

/** "offline": not heard from, which is never an ending. */
export const TeammatePresence = z.enum(["live", "offline", "ended"]);
export type TeammatePresence = z.infer<typeof TeammatePresence>;

export type TeammateWord = "offline" | "ended" | "left-open" | "waiting" | "working";

interface TeammateFacts {
  state: TeammatePresence;
  status: AttentionStatus;
}

/** Which words tell a teammate's live session. */
export function teammateWordsOf({ state, status }: TeammateFacts): TeammateWord {
  if (state === "offline") return "offline";
  if (state === "ended" || status === "finished" || status === "failed") return "ended";
  if (status === "idle") return "left-open";
  return status === "needs_input" ? "waiting" : "working";
}

/** The words themselves, in lower case for a line. Every client shows the same. */
export function teammateStateWords(session: TeammateFacts & { name: string }): string {
  const word = teammateWordsOf(session);
  if (word === "waiting") return `waiting for ${firstName(session.name) || "them"}`;
  return word === "left-open" ? "left open" : word;
}
