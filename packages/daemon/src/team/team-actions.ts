import { hostedApiUrl } from "@quillmere/api-client/hosted-api.ts";
import { localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { readTeamMembersCache } from "@quillmere/api-client/team-members.ts";
import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { ActionError, type ActionRequest, type Actions } from "../actions/action.ts";

export interface TeamActionsOptions {
  env: Environment;
  /** Reads sign-in, teams and members anew. */
  refresh(): Promise<void>;
}

/**
 * What the app asks about teammates' live sessions. They travel through a service's relay. Where
 * there is none, the answers say so: that is an ordinary state, no failure.
 */
export function teamActions({ env, refresh }: TeamActionsOptions): Actions {
  const off = () => {
    throw new ActionError("off", whyLiveSharingIsOff(env));
  };
  return {
    live: off,
    join: off,
    watching: off,
    steer: off,
    leave: () => null,
    map: (request) => teamMap(request, env) ?? off(),
    refresh: async () => {
      await refresh();
      return null;
    },
    guests: () => ({ guests: [] }),
    invite: off,
    remove: off,
    invites: () => ({ invites: [] }),
    "invite-opened": () => null,
  };
}

/** Why live sessions do not travel between this computer and its team. */
export function whyLiveSharingIsOff(env: Environment): string {
  const userId = readCredentials(credentialsPath(env))?.userId;
  if (!userId || !hostedApiUrl(env)) return "Sign in to share live sessions with your team.";
  return localTeamOf(env, userId)
    ? "This service has no relay, so live sessions cannot be shared."
    : "You are on no Local team yet. Make one or accept an invitation to share live sessions.";
}

/** The people of a team, as they were read last. */
function teamMap({ workspace }: ActionRequest, env: Environment) {
  const userId = readCredentials(credentialsPath(env))?.userId;
  const orgId = workspace ?? localTeamOf(env, userId)?.orgId;
  const roster = orgId && readTeamMembersCache(orgId, userId, env);
  if (!roster) return undefined;
  const people = roster.members.flatMap(({ principalId, name }) =>
    principalId ? [{ principalId, name }] : [],
  );
  return { people };
}
