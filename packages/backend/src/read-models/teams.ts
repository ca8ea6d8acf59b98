import type { Team } from "@quillmere/schema/procedures/teams.ts";
import type { ReadContext } from "../read-context.ts";
import type { StoredEvent } from "../store/event-log.ts";
import { openItemCounts, openTeamIssues } from "./items.ts";
import { type Latest, type LatestFacts, latest, withFacts } from "./latest.ts";
import type { ReadModel } from "./read-model.ts";

/** Teams within the workspace. */
export const teams: ReadModel = {
  version: 1,
  tables: `
    CREATE TABLE teams (
      team_id TEXT PRIMARY KEY,
      deleted INTEGER NOT NULL,
      state TEXT NOT NULL
    ) STRICT;
  `,
  fold(sql, events) {
    for (const event of events) {
      const teamId = teamOf(event);
      if (!teamId) continue;
      const row = sql.get<{ deleted: number; state: string }>`
        SELECT deleted, state FROM teams WHERE team_id = ${teamId}`;
      const state: TeamState = row ? JSON.parse(row.state) : { facts: {}, members: {} };
      const isDeleted = event.type === "quillmere.team.deleted" || row?.deleted;
      sql.run`
        INSERT OR REPLACE INTO teams
        VALUES (${teamId}, ${isDeleted ? 1 : 0}, ${JSON.stringify(withTeamEvent(state, event))})`;
    }
  },
};

interface TeamState {
  facts: LatestFacts<{ name: string; archived: boolean }>;
  /** Who came and who left. */
  members: Record<string, Latest<boolean>>;
}

export function teamRows(
  context: ReadContext,
  { includeArchived }: { includeArchived: boolean },
): Team[] {
  const openItems = openItemCounts(context);
  const teamIssues = openTeamIssues(context);
  const rows = context.sql.all<{ team_id: string; state: string }>`
    SELECT team_id, state FROM teams WHERE deleted = 0`;
  return rows
    .flatMap(({ team_id: entityId, state }): Team[] => {
      const { facts, members: known }: TeamState = JSON.parse(state);
      if (!facts.name) return [];
      const members = Object.entries(known)
        .filter(([, { value: isMember }]) => isMember)
        .sort(([, a], [, b]) => (a.at === b.at ? 0 : a.at < b.at ? -1 : 1))
        .map(([id]) => id);
      const ofMembers = members.map((id) => openItems.get(id) ?? 0);
      const ofOthers = teamIssues
        .filter(({ team, assignee }) => team === entityId && !members.includes(assignee ?? ""))
        .map(({ open }) => open);
      const openIssueCount = [...ofMembers, ...ofOthers].reduce((sum, count) => sum + count, 0);
      const archived = facts.archived?.value ?? false;
      return [{ entityId, name: facts.name.value, archived, members, openIssueCount }];
    })
    .filter(({ archived }) => includeArchived || !archived)
    .sort((a, b) => a.name.localeCompare(b.name));
}

function teamOf({ type, payload }: StoredEvent): string | undefined {
  switch (type) {
    case "quillmere.team.created":
    case "quillmere.team.updated":
    case "quillmere.team.archived":
    case "quillmere.team.deleted":
    case "quillmere.team.member_added":
    case "quillmere.team.member_removed":
      return payload.teamId;
    default:
      return undefined;
  }
}

function withTeamEvent({ facts, members }: TeamState, event: StoredEvent): TeamState {
  const withMembers = (ids: string[], isMember: boolean) => {
    const changed = ids.map((id) => [id, latest(members[id], event, isMember)]);
    return { ...members, ...Object.fromEntries(changed) };
  };
  switch (event.type) {
    case "quillmere.team.created": {
      const { name, members: founders } = event.payload;
      const ids = founders.map(({ id }) => id);
      return { facts: withFacts(facts, event, { name }), members: withMembers(ids, true) };
    }
    case "quillmere.team.updated":
      return { facts: withFacts(facts, event, { name: event.payload.name }), members };
    case "quillmere.team.archived":
      return { facts: withFacts(facts, event, { archived: event.payload.archived }), members };
    case "quillmere.team.member_added":
      return { facts, members: withMembers([event.payload.member.id], true) };
    case "quillmere.team.member_removed":
      return { facts, members: withMembers([event.payload.member.id], false) };
    default:
      return { facts, members };
  }
}
