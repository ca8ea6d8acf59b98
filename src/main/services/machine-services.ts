import type { DetectedHarness } from "@quillmere/schema/bridge/machine.ts";
import type { App } from "../app.ts";
import { gitStatus, installGit } from "../first-run/git.ts";
import { harnessSignIn } from "../first-run/harness-sign-in.ts";
import { suggestRepositories } from "../first-run/suggest-repositories.ts";
import { withExistingLocalWorkspaces } from "../repositories/existing-local-workspace.ts";
import { readThisMachine } from "../runtime/runtime-files.ts";
import type { ShellIpcDeps } from "../shell/channels/shell-ipc-deps.ts";

/** What first-run setup finds out about this computer. */
export function firstRunServices(app: App): ShellIpcDeps["firstRun"] {
  const { env, host } = app.launch;
  return {
    suggest: async () => withExistingLocalWorkspaces(await suggestRepositories(env), env),
    git: () => gitStatus(host.system.facts.platform, env),
    installGit: () => installGit(env),
    signIn: async (harness) => {
      const agent = (await harnesses(app)).find(({ id }) => id === harness);
      return harnessSignIn(harness, { env, path: agent?.path ?? undefined });
    },
  };
}

/** The agents on this computer, with those that were installed while the app runs. */
async function harnesses({ launch, runtime }: App): Promise<DetectedHarness[]> {
  await launch.findAgentPath();
  return runtime.harnesses();
}

/** The runs on this computer. The menu shows whether it takes any. */
export function runtimeServices(app: App): ShellIpcDeps["runtime"] {
  const { launch, runtime, menu } = app;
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
    harnesses: () => harnesses(app),
    askAgain: async (sessionId) => void runApprovals.promptNext({ again: true, of: sessionId }),
    approvals: () => runApprovals.approvals(),
    revoke: (approval) => runApprovals.revoke(approval),
    setMode: (approval) => runApprovals.setMode(approval),
  };
}
