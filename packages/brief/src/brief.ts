import type { BriefLineKind } from "@quillmere/schema/events/briefs.ts";

interface Section {
  kind: BriefLineKind;
  heading: string;
  /** The team's context fills it; it is personal to the reader. */
  isTeam: boolean;
}

/** In the order in which a brief is written. */
export const BRIEF_SECTIONS: readonly Section[] = [
  { kind: "constraint", heading: "Constraints", isTeam: false },
  { kind: "ruled_out", heading: "Already ruled out", isTeam: false },
  { kind: "concluded", heading: "Where earlier sessions landed", isTeam: false },
  { kind: "open", heading: "Still open", isTeam: false },
  { kind: "new", heading: "New since you last looked", isTeam: true },
  { kind: "related", heading: "Related work across the team", isTeam: true },
  { kind: "person", heading: "People to ask", isTeam: true },
  { kind: "standard", heading: "Standards that apply", isTeam: true },
];
