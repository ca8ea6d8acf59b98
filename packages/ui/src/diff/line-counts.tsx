import type { LineCountState } from "@quillmere/changes/file-summaries.ts";
import { Counts } from "./counts.tsx";

export interface LineCountsProps {
  added: number;
  removed: number;
  state: LineCountState;
}

/** "+12 −0". Nothing for unknown counts: zeros would say that nothing changed. */
export function LineCounts({ added, removed, state }: LineCountsProps) {
  return state === "unknown" ? null : <Counts counts={{ added, removed }} zeros />;
}
