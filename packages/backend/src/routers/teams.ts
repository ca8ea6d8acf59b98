import { randomUUID } from "node:crypto";
import type { Team } from "@quillmere/schema/procedures/teams.ts";
import type { ReadContext } from "../read-context.ts";
import { openIssuesOf } from "../read-models/issue-rows.ts";
import { allPrincipals, knownPrincipals } from "../read-models/rosters.ts";
import { teamRows } from "../read-models/teams.ts";
import { notFound } from "../refusal.ts";
import type { Router } from "./router.ts";

export const teamsRouter: Router = {
  reader: {
    "teams.detail": (context, { entityId }) => {
      const team = teamOf(context, entityId);
      const known = new Map(allPrincipals(context).map((principal) => [principal.id, principal]));
      return {
        team,
        members: team.members.flatMap((id) => known.get(id) ?? []),
        ...openIssuesOf(context, team),
      };
    },
    "teams.list": teamRows,
  },
  writer: {
    "teams.addMember": (context, { entityId, principalId }) => {
      if (teamOf(context, entityId).members.includes(principalId)) return null;
      for (const member of knownPrincipals(context, [principalId])) {
        context.append("quillmere.team.member_added", { teamId: entityId, member });
      }
      return null;
    },
    "teams.archive": (context, { entityId, archived }) => {
      if (teamOf(context, entityId).archived !== archived) {
        context.append("quillmere.team.archived", { teamId: entityId, archived });
      }
      return null;
    },
    "teams.create": (context, { name, memberPrincipalIds }) => {
      const teamId = randomUUID();
      const members = knownPrincipals(context, memberPrincipalIds);
      context.append("quillmere.team.created", { teamId, name, members });
      return teamOf(context, teamId);
    },
    "teams.remove": (context, { entityId }) => {
      const { name } = teamOf(context, entityId);
      context.append("quillmere.team.deleted", { teamId: entityId, name });
      return null;
    },
    "teams.removeMember": (context, { entityId, principalId: id }) => {
      if (!teamOf(context, entityId).members.includes(id)) return null;
      const kind = allPrincipals(context).find((principal) => principal.id === id)?.kind ?? "human";
      context.append("quillmere.team.member_removed", { teamId: entityId, member: { id, kind } });
      return null;
    },
    "teams.update": (context, { entityId, name }) => {
      if (teamOf(context, entityId).name !== name) {
        context.append("quillmere.team.updated", { teamId: entityId, name });
      }
      return null;
    },
  },
};

function teamOf(context: ReadContext, id: string): Team {
  const all = teamRows(context, { includeArchived: true });
  const team = all.find(({ entityId }) => entityId === id);
  if (!team) throw notFound();
  return team;
}
