import { sentenceOf } from "@quillmere/schema/words.ts";
import type { EnableResult } from "../../../shared/bridge.ts";
import { IPC } from "../../../shared/channels.ts";
import { localWorkspaceOrg } from "../../../shared/shell-state.ts";
import { EnableRuns, parsePlan, withLocalWorkspace } from "./enable-plan.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import { pushTo, type TrustedChannels } from "./trusted-channels.ts";

/** This computer's repositories, the first run, and Linear on Local. */
export function wireRepositoryChannels(channels: TrustedChannels, deps: ShellIpcDeps): void {
  const { firstRun, linear, repositories } = deps;
  channels.answer(IPC.localPickRepositories, () => repositories.pick());
  channels.answer(IPC.localEnabledRepositories, () => repositories.enabled());
  channels.answerAction(IPC.localRemoveRepository, (path) => repositories.remove(path));
  channels.answerAction(IPC.localShareRepository, (path, isShared) =>
    repositories.share(path, isShared),
  );
  channels.answer(IPC.localRepositoryWorkspaces, () => repositories.workspaces());
  channels.answerAction(IPC.localSetRepositoryWorkspace, (path, orgId) =>
    repositories.setWorkspace(path, orgId),
  );
  channels.answer(IPC.localRepositoryLocalWorkspaces, () => repositories.localWorkspaces());
  channels.answerAction(IPC.localSetRepositoryLocalWorkspace, (path, workspace) =>
    repositories.setLocalWorkspace(path, workspace),
  );
  channels.answerAction(IPC.localSetRepositoryLocalMembership, (path, workspace, isMember) =>
    repositories.setLocalMembership(path, workspace, isMember),
  );
  wireEnabling(channels, deps);

  channels.answer(IPC.localSuggestRepositories, () => firstRun.suggest());
  channels.answer(IPC.localGitStatus, () => firstRun.git());
  channels.answer(IPC.localInstallGit, () => firstRun.installGit());
  channels.answerAction(IPC.localHarnessSignIn, (harness) => {
    if (typeof harness === "string") return firstRun.signIn(harness);
    return { ok: false, message: "This version of the app cannot sign in to agents." };
  });

  channels.answerAction(IPC.localLinearStatus, () => linear.status());
  channels.answerAction(IPC.localLinearConnect, (key) => linear.connect(key));
  channels.answerAction(IPC.localLinearDisconnect, () => linear.disconnect());
}

function wireEnabling(channels: TrustedChannels, { controller, repositories }: ShellIpcDeps): void {
  const runs = new EnableRuns();
  channels.answerWindow(IPC.localEnableRepositories, (window, input) => {
    const plan = parsePlan(input);
    if (!plan) return notEnabled("That list of repositories could not be read.");
    const team = localWorkspaceOrg(controller.getState());
    return runs.add(plan, async () => {
      try {
        return await repositories.enable(
          withLocalWorkspace(plan, team, hasLocalWorkspace),
          pushTo(window, IPC.localEnableLine),
          pushTo(window, IPC.localEnableProgress),
        );
      } catch (error) {
        return notEnabled(sentenceOf(error));
      }
    });
  });

  /** When nobody can tell, the plan's own choice stands. */
  function hasLocalWorkspace(path: string): boolean {
    try {
      return repositories.hasLocalWorkspace(path);
    } catch {
      return true;
    }
  }
}

function notEnabled(message: string): EnableResult {
  return { ok: false, message, enabled: [] };
}
