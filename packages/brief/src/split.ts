import { BRIEF_SECTIONS } from "./brief.ts";

export interface TeamContextSection {
  heading: string;
  lines: string[];
}

const TEAM_HEADINGS: ReadonlySet<string> = new Set(
  BRIEF_SECTIONS.filter(({ isTeam }) => isTeam).map(({ heading }) => heading),
);

/** A sent brief, with what the team's context added to it set apart from the person's own part. */
export function splitTeamContext(text: string): { own: string; team: TeamContextSection[] } {
  const rows = text.split("\n");
  const own: string[] = [];
  const team: TeamContextSection[] = [];
  for (let at = 0; at < rows.length; ) {
    const lines = startsSection(rows, at) ? bulletsFrom(rows, at + 1) : [];
    const row = rows[at] ?? "";
    if (lines.length === 0) {
      own.push(row);
      at += 1;
      continue;
    }
    if (own.at(-1)?.trim() === "") own.pop();
    team.push({ heading: row.trim(), lines });
    at += 1 + lines.length;
  }
  return { own: own.join("\n").trim(), team };
}

function startsSection(rows: readonly string[], at: number): boolean {
  const isFirst = at === 0 || rows[at - 1]?.trim() === "";
  return isFirst && TEAM_HEADINGS.has(rows[at]?.trim() ?? "");
}

function bulletsFrom(rows: readonly string[], start: number): string[] {
  const end = rows.findIndex((row, at) => at >= start && !row.startsWith("- "));
  return rows.slice(start, end < 0 ? rows.length : end).map((row) => row.slice(2));
}
