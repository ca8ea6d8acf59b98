import { Note } from "../settings/note.tsx";
import type { Said } from "./use-team-actions.ts";

/** What came of the last action on a team. */
export const SaidLine = ({ said }: { said: Said | undefined }) =>
  said && <Note tone={said.ok ? "done" : "fail"}>{said.text}</Note>;
