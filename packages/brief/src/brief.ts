/** What a line of a brief is about. */
export type BriefKind =
  "constraint" | "ruled_out" | "concluded" | "open" | "new" | "related" | "person" | "standard";

export interface BriefLine {
  /** Names the line within its brief. */
  key: string;
  kind: BriefKind;
  text: string;
  /** "team": from the team's wider context. "recorded": a recorded decision. Else from a session. */
  origin: string;
  /** The teammate whose context a team line is. */
  from?: { name?: string };
  sessionId?: string;
  learnedAt?: string;
}

/** What is known about an issue before the work on it starts. */
export interface IssueBrief {
  issue: { ref: string; title: string; description?: string | null };
  /** In the order of the sections. */
  lines: readonly BriefLine[];
  /** What people struck from it earlier. */
  struck: readonly { key: string; text: string; strike: { by: { name?: string } } }[];
  sessions: {
    read: number;
    /** So many of them left a conclusion. */
    concluded: number;
    /** These only mentioned the issue and are left out. */
    mentionedOnly: number;
  };
  /** Set when the team's wider context was asked; `abstained` when it offered nothing. */
  team?: { abstained?: boolean };
}

interface Section {
  kind: BriefKind;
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
