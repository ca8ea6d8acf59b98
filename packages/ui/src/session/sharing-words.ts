import type { SessionSharingView } from "@quillmere/schema/procedures/session-records.ts";

export type SharingGrant = SessionSharingView["grantedTo"][number];
export type SharingScope = SessionSharingView["scope"];

const MONTHS = "Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec".split(" ");

export const SCOPE_LABEL: Record<SharingScope, string> = {
  workspace: "Workspace",
  restricted: "Private",
};

/** Who can see a session, in two or three words. Who started it is one of the people. */
export function chipLabel({ scope, grantedTo }: SessionSharingView): string {
  const others = grantedTo.filter(({ starter }) => !starter).length;
  return scope === "restricted" && others > 0
    ? `Private, ${others + 1} people`
    : SCOPE_LABEL[scope];
}

export function scopeSentence(scope: SharingScope): string {
  return scope === "workspace"
    ? "Everyone in your workspace can see this session, its summary and what was remembered in it."
    : "Only the people below can see this session, its summary and what was remembered in it. It is left out of everyone else's lists, counts and search.";
}

/** Said to those who may not change it. */
export function whoMayChange(
  { canChange, inheritsFrom, startedBy }: SessionSharingView,
  meId: string | undefined,
): string | undefined {
  if (canChange || inheritsFrom) return undefined;
  const isMe = startedBy && startedBy.principalId === meId;
  const who = isMe ? "you" : startedBy?.name || "the person who started it";
  return `Only ${who} can change who sees this session.`;
}

export function howTheyGotIt(
  { starter, grantedBy, grantedAt }: SharingGrant,
  meId: string | undefined,
  now: number,
): string {
  if (starter) return "Started it";
  const when = shortDate(grantedAt, now);
  if (!grantedBy) return `Added ${when}`;
  const by = grantedBy.principalId === meId ? "you" : grantedBy.name || "someone";
  return `Added by ${by}, ${when}`;
}

/** In English, as the sentences around it. */
function shortDate(time: string, now: number): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "earlier";
  const day = `${MONTHS[date.getMonth()]} ${date.getDate()}`;
  const year = date.getFullYear();
  return year === new Date(now).getFullYear() ? day : `${day}, ${year}`;
}
