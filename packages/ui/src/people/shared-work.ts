import type { TeammatePublishedRow } from "@quillmere/schema/bridge/teammates.ts";
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { teammateWhen } from "../sessions/teammate-sessions.ts";

/** A session on a person's page. */
export interface DeskSession extends SessionRow {
  /** Who published it: it opens from their list, not from this workspace. */
  publisher?: string;
}

/**
 * People with the sessions that they share through git, of which the workspace's own counts have none:
 * the reader first, then whoever was at work last.
 */
export function withSharedWork(
  people: readonly PersonRow[],
  published: readonly TeammatePublishedRow[],
  meId: string | undefined,
): readonly PersonRow[] {
  if (published.length === 0) return people;
  const byPerson = Map.groupBy(published, (session) => sharerOf(session, people));
  const rows = people.map((person) => {
    const theirs = byPerson.get(person.principalId);
    if (!theirs) return person;
    const times = [person.lastActiveAt, ...theirs.map(teammateWhen)].filter((at) => at !== null);
    return {
      ...person,
      sessionCount: (person.sessionCount ?? 0) + theirs.length,
      lastActiveAt: times.toSorted().at(-1) ?? null,
    };
  });
  const place = ({ principalId, lastActiveAt }: PersonRow) =>
    principalId === meId ? Infinity : Date.parse(lastActiveAt ?? "") || 0;
  return rows.toSorted((one, other) => place(other) - place(one) || 0);
}

/** What somebody shares through git, as rows beside those of the workspace. */
export function sharedSessionsOf(
  principalId: string,
  people: readonly PersonRow[],
  published: readonly TeammatePublishedRow[],
): DeskSession[] {
  return published
    .filter((session) => sharerOf(session, people) === principalId)
    .map((session) => deskSession(session, principalId));
}

/**
 * Their id in the team tells, else their name: they may share through another team, and a list of an
 * earlier version has no ids.
 */
function sharerOf(
  { principalIds = [], by }: TeammatePublishedRow,
  people: readonly PersonRow[],
): string | undefined {
  const known = people.find(({ principalId }) => principalIds.includes(principalId));
  if (known) return known.principalId;
  const [named, ...others] = people.filter(({ displayName }) => by && displayName === by);
  return others.length === 0 ? named?.principalId : undefined;
}

function deskSession(session: TeammatePublishedRow, principalId: string): DeskSession {
  const { sessionId, owner, title, agent, repo, createdAt, endedAt, published, by } = session;
  return {
    sessionId,
    entityId: sessionId,
    publisher: owner,
    displayTitle: title,
    startedAt: createdAt ?? published,
    lastEventAt: teammateWhen(session),
    live: false,
    neverStarted: false,
    concluded: false,
    needsInput: false,
    attributes: { ...(agent && { agent }), ...(endedAt && { endedAt }) },
    participants: [{ role: "starter", principalId, name: by, kind: "human" }],
    work: { primary: null },
    repo,
    status: null,
    runsOn: null,
    sharedThroughGit: true,
    visibility: "workspace",
    outcome: null,
    lastAgentMessage: null,
  };
}
