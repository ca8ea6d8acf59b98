import { IPC } from "../../../shared/channels.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import type { TrustedChannels } from "./trusted-channels.ts";

/** Team keys and Local teams. */
export function wireTeamChannels(channels: TrustedChannels, { team }: ShellIpcDeps): void {
  const { localTeam } = team;
  channels.answer(IPC.teamKeys, () => team.keys());
  channels.answerAction(IPC.teamCreateKey, (id) => team.createKey(id));
  channels.answerAction(IPC.teamAddKey, (key, path) => team.addKey(key, path));
  channels.answerAction(IPC.teamUseKey, (path, id) => team.useKey(path, id));

  channels.answer(IPC.localTeamView, (fresh) => localTeam.view(fresh === true));
  channels.answer(IPC.localTeamMembers, () => localTeam.members());
  channels.answerAction(IPC.localTeamCreate, (name) => localTeam.create(name));
  channels.answerAction(IPC.localTeamRename, (name) => localTeam.rename(name));
  channels.answerAction(IPC.localTeamUse, (orgId) => localTeam.use(orgId));
  channels.answerAction(IPC.localTeamInvite, (email) => localTeam.invite(email));
  channels.answerAction(IPC.localTeamInvitations, () => localTeam.invitations());
  channels.answerAction(IPC.localTeamRevoke, (id) => localTeam.revoke(id));
  channels.answerAction(IPC.localTeamInvited, () => localTeam.invited());
  channels.answerAction(IPC.localTeamAccept, (id) => localTeam.accept(id));
}
