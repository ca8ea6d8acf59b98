import { emptySetupStatus, type SetupStatus } from "@quillmere/schema/setup-checklist.ts";
import type { MainContext } from "../context.ts";
import { knownRepositories } from "../read-models/repositories.ts";
import { agentRows } from "../read-models/rosters.ts";
import { visibleSessions } from "../read-models/session-list.ts";
import { settingOf, skippedSteps } from "../read-models/settings.ts";
import { workspaceProfile } from "./profile.ts";

/** What the store knows of a team's set-up. On Local the window gathers the rest by itself. */
export async function setupStatus(context: MainContext): Promise<SetupStatus> {
  const { sql, workspace, ports, caller } = context;
  const status: SetupStatus = {
    ...emptySetupStatus(workspace.side),
    workspaceId: workspace.workspaceId,
    skipped: skippedSteps(sql),
    finishedAt: settingOf(sql, "setup-done")?.setAt ?? null,
    sessions: { count: visibleSessions(context).length, firstAt: firstSessionAt(context) },
    agents: agentRows(context).length,
  };
  if (workspace.side === "local") return status;
  const { name, chosen } = workspaceProfile(context);
  const team = await ports.memberships?.["workspace.members"](undefined, context);
  return {
    ...status,
    // The tool signs in before it sends the first session.
    cliSignedInAt: status.sessions.firstAt,
    workspace: name === null ? null : { name, chosen },
    team: team
      ? {
          admin: caller.isAdmin,
          members: team.members.length,
          invitations: team.invitations?.length ?? null,
        }
      : null,
    invitesEnabled: team !== undefined,
    repositories: knownRepositories(context).map(({ fullName }) => fullName),
  };
}

function firstSessionAt({ sql }: MainContext): string | null {
  const row = sql.get<{ ingested_at: string }>`
    SELECT ingested_at FROM events WHERE type = 'quillmere.session.created'
    ORDER BY arrival LIMIT 1`;
  return row?.ingested_at ?? null;
}
