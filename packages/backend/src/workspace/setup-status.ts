import { ASSISTANT_AGENT } from "@quillmere/schema/agent-stamp.ts";
import { emptySetupStatus, type SetupStatus } from "@quillmere/schema/setup-checklist.ts";
import type { MainContext } from "../context.ts";
import { settingOf, skippedSteps } from "../read-models/settings.ts";
import { workspaceProfile } from "./profile.ts";

/** What the store knows of a team's set-up. On Local the window gathers the rest by itself. */
export async function setupStatus(context: MainContext): Promise<SetupStatus> {
  const { sql, workspace, ports, caller } = context;
  const agents = await context.call("agents.list", undefined);
  const status: SetupStatus = {
    ...emptySetupStatus(workspace.side),
    workspaceId: workspace.workspaceId,
    skipped: skippedSteps(sql),
    finishedAt: settingOf(sql, "setup-done")?.setAt ?? null,
    sessions: {
      count: agents.reduce((count, { sessionCount }) => count + sessionCount, 0),
      firstAt: firstSessionAt(context),
    },
    agents: agents.length,
  };
  if (workspace.side === "local") return status;
  const { name, chosen } = workspaceProfile(context);
  const team = await ports.memberships?.["workspace.members"](undefined, context);
  const repositories = await context.call("repositories.list", undefined);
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
    repositories: repositories.map(({ fullName }) => fullName),
    github: await gitHubState(context),
    linear: await linearState(context),
  };
}

async function gitHubState(context: MainContext): Promise<SetupStatus["github"]> {
  const status = await context.call("github.status", undefined);
  return {
    available: status.available,
    unavailableReason: status.unavailableReason || null,
    connectedRepositories: status.repositories.filter(({ connected }) => connected).length,
    installations: status.installations.map(({ account }) => account.login),
  };
}

async function linearState(context: MainContext): Promise<SetupStatus["linear"]> {
  const trackers = await context.call("integrations.list", undefined);
  const linear = trackers.find(({ id }) => id === "linear");
  if (!linear) return null;
  const { connected, connection, oauth } = linear;
  return {
    connected,
    account: connection?.account?.name ?? null,
    available: oauth?.available ?? true,
    unavailableReason: oauth?.unavailableReason || null,
  };
}

/** Questions to the assistant are no work of an agent. */
function firstSessionAt({ sql }: MainContext): string | null {
  const row = sql.get<{ ingested_at: string }>`
    SELECT ingested_at FROM events
    WHERE type = 'quillmere.session.created'
      AND session_id NOT IN (SELECT session_id FROM session_rows WHERE harness = ${ASSISTANT_AGENT})
    ORDER BY arrival LIMIT 1`;
  return row?.ingested_at ?? null;
}
