import type { BriefLine, IssueBrief } from "@quillmere/schema/procedures/briefs.ts";
import { plural } from "@quillmere/schema/words.ts";

const MONTHS = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec".split(" ");

/** Where a line comes from: "Ada Moreno, session 4f1c, Oct 14". */
export function provenanceOf({ origin, from, sessionId, learnedAt }: BriefLine): string {
  const parts = [
    origin === "team" && from?.name,
    sessionId ? `session ${shortSession(sessionId)}` : origin === "recorded" && "recorded decision",
    learnedAt && briefDate(learnedAt),
  ];
  return parts.filter(Boolean).join(", ");
}

const shortSession = (sessionId: string) => sessionId.replaceAll("-", "").slice(0, 4);

/** The same day wherever it is read. */
function briefDate(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? "" : `${MONTHS[date.getUTCMonth()]} ${date.getUTCDate()}`;
}

/** What the kept lines were read from; nothing when there was nothing to read. */
export function readFrom({ sessions }: IssueBrief, kept: readonly BriefLine[]): string | undefined {
  const fromTeam = kept.filter(({ origin }) => origin === "team").length;
  const isAboutSessions = sessions.read > 0 || fromTeam < kept.length;
  const sentences = [
    isAboutSessions && sessionsSentence(sessions),
    fromTeam === 1 && "One line comes from the team's related work.",
    fromTeam > 1 && `${fromTeam} lines come from the team's related work.`,
  ];
  return sentences.filter(Boolean).join(" ") || undefined;
}

function sessionsSentence({ read, concluded, mentionedOnly }: IssueBrief["sessions"]): string {
  const verb = mentionedOnly === 1 ? "is" : "are";
  const more = read === 0 ? "" : " more";
  const leftOut =
    mentionedOnly === 0
      ? ""
      : ` ${mentionedOnly}${more} only mentioned this issue and ${verb} left out.`;
  if (read === 0) return `No session worked on this issue.${leftOut}`;
  const conclusions = concluded === read ? "" : `, ${concluded || "none"} with a conclusion`;
  return `From ${read === 1 ? "one session" : `${read} sessions`}${conclusions}.${leftOut}`;
}

/** Why a brief without lines is the issue alone. */
export function emptyReason({ lines, struck, sessions, team }: IssueBrief): string {
  const { read, concluded, mentionedOnly } = sessions;
  const alone = "so this brief is the issue alone.";
  if (lines.length + struck.length > 0) {
    return `Every earlier finding on this issue was struck, ${alone}`;
  }
  if (read === 0 && mentionedOnly > 0) {
    const mentions = mentionedOnly === 1 ? "One session" : plural(mentionedOnly, "session");
    return `${mentions} mentioned this issue, but none was attached to it or committed to it, ${alone} Attach a session that worked on it to bring in what it learned.`;
  }
  if (read === 0) {
    const nothing = team?.abstained ? ", and nothing the team has recorded matches it" : "";
    return `No session has worked on this issue yet${nothing}, ${alone}`;
  }
  if (concluded === 0) {
    return read === 1
      ? `One session worked on this issue but left no conclusion, ${alone}`
      : `${read} sessions worked on this issue but none left a conclusion, ${alone}`;
  }
  return `Nothing earlier sessions learned applies here, ${alone}`;
}
