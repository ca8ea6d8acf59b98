import { unknownWord } from "../arguments.ts";
import type { Command } from "../command.ts";
import { sharing } from "../team/sharing.ts";
import {
  acceptInvitation,
  createTeam,
  invitations,
  invited,
  invitePerson,
  listTeams,
  renameTeam,
  revokeInvitation,
  useTeam,
} from "../team/team-commands.ts";
import { watchers } from "../team/watchers.ts";

const VERBS: Readonly<Record<string, Command>> = {
  accept: acceptInvitation,
  create: createTeam,
  invitations,
  invite: invitePerson,
  invited,
  rename: renameTeam,
  revoke: revokeInvitation,
  sharing,
  teams: listTeams,
  use: useTeam,
  watchers,
};

/** Local teams: their members keep their work on their own computers. */
export const team: Command = async (surroundings) => {
  const [verb, ...args] = surroundings.args;
  const run = verb !== undefined && Object.hasOwn(VERBS, verb) ? VERBS[verb] : undefined;
  if (!run) throw unknownWord("team", verb);
  return run({ ...surroundings, args });
};
