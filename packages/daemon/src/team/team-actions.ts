import { localTeamOf } from "@quillmere/api-client/hosted-workspaces.ts";
import { readTeamMembersCache } from "@quillmere/api-client/team-members.ts";
import { countFeature } from "@quillmere/api-client/usage/counts.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { z } from "zod";
import { ActionError, type ActionRequest, type Actions } from "../actions/action.ts";
import { markInviteOpened, readReceivedInvites } from "./session-invites.ts";
import type { TeamLayer } from "./team-layer.ts";
import type { TeamLayers } from "./team-layers.ts";

const InSession = z.object({ sessionId: z.guid() });
const Join = InSession.extend({ to: z.string().min(1).max(200) });
const Watching = InSession.extend({ after: z.int().min(0) });
const Steer = InSession.extend({ text: z.string() });
const Person = InSession.extend({ who: z.string().trim().min(1).max(320) });
const Invite = Person.extend({ title: z.string().max(200).optional() });
const Opened = z.object({ inviteId: z.guid() });

export interface TeamActionsOptions {
  env: Environment;
  layers: TeamLayers;
  now(): number;
  /** Reads sign-in, teams and members anew. */
  refresh(): Promise<void>;
}

/**
 * What the app asks about teammates' live sessions. They travel through a service's relay. Where
 * there is none, the answers say so: that is an ordinary state, no failure.
 */
export function teamActions({ env, layers, now, refresh }: TeamActionsOptions): Actions {
  return {
    live: async ({ workspace }) => {
      const layer = await layers.of(workspace);
      const { heard, isOnline, me } = layer;
      return { sessions: heard.rows(), joinable: isOnline, me: me.principalId };
    },
    join: async ({ workspace, body }) => {
      const join = Join.parse(body);
      const { joined } = await layers.of(workspace);
      const isAnew = joined.holds(join.sessionId);
      const answer = await joined.join(join);
      if (!isAnew) countFeature("sessionsJoined", { env });
      return answer;
    },
    watching: async ({ workspace, body }) => {
      const { sessionId, after } = Watching.parse(body);
      const { joined, isOnline } = await layers.of(workspace);
      if (!isOnline) throw new ActionError("unavailable", "Your team's relay is not answering.");
      return { watches: [joined.heard(sessionId, after)] };
    },
    steer: async ({ workspace, body }) => {
      const { sessionId, text } = Steer.parse(body);
      return (await layers.of(workspace)).joined.steer(sessionId, text);
    },
    leave: async ({ body }) => {
      const { sessionId } = InSession.parse(body);
      await Promise.all(layers.all.map(({ joined }) => joined.leave(sessionId)));
    },
    map: async (request) =>
      teamMap(request, env) ?? { people: (await layers.of(request.workspace)).people },
    devices: async ({ workspace }) => (await layers.of(workspace)).devices,
    refresh,
    guests: async ({ body }) => {
      const { sessionId } = InSession.parse(body);
      const layer = await layers.ofOwnSession(sessionId);
      return { guests: layer?.invitations.guests(sessionId) ?? [] };
    },
    invite: async ({ body }) => {
      const invite = Invite.parse(body);
      return (await needTeam(invite.sessionId, layers)).invitations.invite(invite);
    },
    remove: async ({ body }) => {
      const person = Person.parse(body);
      return (await needTeam(person.sessionId, layers)).invitations.remove(person);
    },
    invites: () => ({ invites: receivedInvites(env, layers) }),
    "invite-opened": ({ body }) => markInviteOpened(Opened.parse(body).inviteId, env, now),
  };
}

/** The people of a team, as they were read last. */
function teamMap({ workspace }: ActionRequest, env: Environment) {
  const userId = signedInUser(env);
  const orgId = workspace ?? localTeamOf(env, userId)?.orgId ?? "";
  const members = readTeamMembersCache(orgId, userId, env)?.members;
  return (
    members && {
      people: members.flatMap(({ principalId, name }) =>
        principalId ? [{ principalId, name }] : [],
      ),
    }
  );
}

/** People come into the sessions of a team only. */
async function needTeam(sessionId: string, layers: TeamLayers): Promise<TeamLayer> {
  const layer = await layers.ofOwnSession(sessionId);
  if (layer) {
    await layer.settled();
    return layer;
  }
  await layers.of(undefined);
  throw new ActionError("not_found", "This session belongs to none of your teams.", 404);
}

/** The invites that this person has, each with what is known of its session now. */
function receivedInvites(env: Environment, layers: TeamLayers) {
  const userId = signedInUser(env);
  const heard = layers.all.flatMap((layer) => layer.heard.rows());
  const own = readReceivedInvites(env).filter((invite) => invite.userId === userId);
  return own.map(({ inviteId, sessionId, openedAt, title, live, from }) => {
    const known = heard.find(
      (session) => session.sessionId === sessionId && session.person.id === from.principalId,
    )?.state;
    const state = known ?? (live ? "offline" : "ended");
    const { principalId, name: fromName } = from;
    const session = { sessionId, title, live: state !== "ended", state };
    return { inviteId, openedAt, fromName, from: { principalId }, ...session };
  });
}
