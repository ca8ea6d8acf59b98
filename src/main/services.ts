import { markSignInAsked } from "@quillmere/api-client/capture-moves.ts";
import type { App } from "./app.ts";
import { dockBadge } from "./badge/dock-badge.ts";
import { gitStatus, installGit } from "./first-run/git.ts";
import { harnessSignIn } from "./first-run/harness-sign-in.ts";
import { parkedWrites } from "./outbox/parked-writes.ts";
import { readThisMachine } from "./runtime/runtime-files.ts";
import type { ShellIpcDeps } from "./shell/channels/shell-ipc-deps.ts";
import { NO_SERVICES } from "./shell/channels/test-services.ts";
import { setTelemetryOn, telemetryView } from "./telemetry.ts";

/** Everything that a window can ask for, bound to the parts that do it. */
export function windowServices(app: App): ShellIpcDeps {
  const { launch, controller, windows, navigation, runtime, updater, menu, isRelease } = app;
  const { host, env, agentPath } = launch;
  const { platform } = host.system.facts;
  return {
    ...NO_SERVICES,
    env,
    windows: host.windows,
    system: host.system,
    controller,
    isTrustedUrl: app.isMainPage,
    takeInitialRoute: () => navigation.takeInitialRoute(),
    openWindow: (route) => windows.openSecondary(route),
    setDockBadge: dockBadge(host),
    telemetry: {
      status: () => telemetryView(isRelease, env),
      setOn: (on) => setTelemetryOn(isRelease, on, env),
    },
    updates: {
      get: () => updater.status,
      check: () => updater.check(),
      install: () => updater.install(),
    },
    declineMachineMove: () => markSignInAsked(env),
    firstRun: {
      ...NO_SERVICES.firstRun,
      git: () => gitStatus(platform, env),
      installGit: () => installGit(env),
      signIn: async (harness) => {
        const agent = (await runtime.harnesses()).find(({ id }) => id === harness);
        await agentPath;
        return harnessSignIn(harness, { env, path: agent?.path ?? undefined });
      },
    },
    runtime: {
      thisMachine: () => readThisMachine(env) ?? null,
      status: () => runtime.machineStatus(),
      setAccepting: async (accepting) => {
        await runtime.setAccepting(accepting);
        menu.build();
      },
      setUpForMe: async () => {
        await runtime.setUpForMe();
        menu.build();
      },
      setUp: async () => {
        const status = await runtime.setUp();
        menu.build();
        return status;
      },
      harnesses: () => runtime.harnesses(),
      approvals: () => runtime.runApprovals.approvals(),
      revoke: (approval) => runtime.runApprovals.revoke(approval),
      setMode: (approval) => runtime.runApprovals.setMode(approval),
    },
    outbox: parkedWrites(env),
  };
}
