import type { App } from "../app.ts";
import { gitStatus, installGit } from "../first-run/git.ts";
import { harnessSignIn } from "../first-run/harness-sign-in.ts";
import { suggestRepositories } from "../first-run/suggest-repositories.ts";
import { withExistingLocalWorkspaces } from "../repositories/existing-local-workspace.ts";
import { readThisMachine } from "../runtime/runtime-files.ts";
import type { ShellIpcDeps } from "../shell/channels/shell-ipc-deps.ts";

/** What first-run setup finds out about this computer. */
export function firstRunServices({ launch, runtime }: App): ShellIpcDeps["firstRun"] {
  const { env, host, agentPath } = launch;
  return {
    suggest: async () => withExistingLocalWorkspaces(await suggestRepositories(env), env),
    git: () => gitStatus(host.system.facts.platform, env),
    installGit: () => installGit(env),
    signIn: async (harness) => {
      const agent = (await runtime.harnesses()).find(({ id }) => id === harness);
      await agentPath;
      return harnessSignIn(harness, { env, path: agent?.path ?? undefined });
    },
  };
}

/** The runs on this computer. The menu shows whether it takes any. */
export function runtimeServices({ launch, runtime, menu }: App): ShellIpcDeps["runtime"] {
  const { runApprovals } = runtime;
  const andMenu = async <Answer>(change: Promise<Answer>): Promise<Answer> => {
    const answer = await change;
    menu.refresh();
    return answer;
  };
  return {
    thisMachine: () => readThisMachine(launch.env) ?? null,
    status: () => runtime.machineStatus(),
    setAccepting: (accepting) => andMenu(runtime.setAccepting(accepting)),
    setUpForMe: () => andMenu(runtime.setUpForMe()),
    setUp: () => andMenu(runtime.setUp()),
    harnesses: () => runtime.harnesses(),
    askAgain: async (sessionId) => void runApprovals.promptNext({ again: true, of: sessionId }),
    approvals: () => runApprovals.approvals(),
    revoke: (approval) => runApprovals.revoke(approval),
    setMode: (approval) => runApprovals.setMode(approval),
  };
}
