import { IPC } from "../../../shared/channels.ts";
import { PageJoins } from "./page-joins.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import type { TrustedChannels } from "./trusted-channels.ts";

/** Issues, teammates' sessions, invites, and what stands behind a commit. */
export function wireTeamWorkChannels(channels: TrustedChannels, deps: ShellIpcDeps): void {
  const { issues, sessionInvites, teammates, why } = deps;
  channels.answer(IPC.issuesSync, (force) => issues.sync(force === true));
  channels.answerAction(IPC.sessionInviteCommand, (sessionId, text, title) =>
    sessionInvites.command(sessionId, text, title),
  );
  channels.answer(IPC.teammatesSessions, (mode) =>
    teammates.sessions(mode === "cached" ? mode : undefined),
  );
  channels.answer(IPC.teammatesOpen, (sessionId, owner) => teammates.open(sessionId, owner));
  channels.answer(IPC.teammatesMemories, (text) => teammates.memories(text));
  wireLiveSessions(channels, deps);

  channels.answer(IPC.whyResolve, (target, root) => why.resolve(target, root));
  channels.answer(IPC.whyOpen, (target, n, root) => why.open(target, n, root));
  channels.answer(IPC.whyFork, (target, n, root, into) => why.fork(target, n, root, into));
  channels.answer(IPC.whyForkSession, (sessionId, atEventId, owner, into) =>
    why.forkSession(sessionId, atEventId, owner, into),
  );
}

function wireLiveSessions(
  channels: TrustedChannels,
  { teammateJoin, teammatesLive }: ShellIpcDeps,
): void {
  const joins = new PageJoins((handle) => void teammateJoin.leave(handle));
  channels.answer(IPC.teammatesLive, (workspace) => teammatesLive.live(workspace));
  channels.answerWindow(IPC.teammatesLiveOpen, (window, sessionId, to, name, workspace) =>
    joins.add(window, teammateJoin.open(sessionId, to, name, workspace)),
  );
  channels.answer(IPC.teammatesLiveTail, (handle, cursor, heard) =>
    teammateJoin.tail(handle, cursor, heard),
  );
  channels.answer(IPC.teammatesLiveSteer, (handle, text) => teammateJoin.steer(handle, text));
  channels.answerWindow(IPC.teammatesLiveLeave, (window, handle) => {
    joins.forget(window, handle);
    return teammateJoin.leave(handle);
  });
}
