import { markSignInAsked } from "@quillmere/api-client/capture-moves.ts";
import type { App } from "../app.ts";
import { dockBadge } from "../badge/dock-badge.ts";
import { IssueShareService } from "../issues/issue-share-service.ts";
import { LocalLinear } from "../linear/local-linear.ts";
import { parkedWrites } from "../outbox/parked-writes.ts";
import { moveToHosted, setUpLocal } from "../repositories/local-setup.ts";
import type { ShellIpcDeps } from "../shell/channels/shell-ipc-deps.ts";
import { TeammatesLiveService } from "../teammates/live-service.ts";
import { TeammatesService } from "../teammates/teammates-service.ts";
import { setTelemetryOn, telemetryView } from "../usage/telemetry.ts";
import { WhyService } from "../why/why-service.ts";
import { firstRunServices, runtimeServices } from "./machine-services.ts";
import { repositoryServices } from "./repository-services.ts";
import { teamServices } from "./team-services.ts";

/** Everything that a window can ask for, bound to the parts that do it. */
export function windowServices(app: App): ShellIpcDeps {
  const { launch, isRelease, cli, installer, cliAtLaunch, navigation, updater, windows } = app;
  const { host, env } = launch;
  const teammates = new TeammatesService({ cli: cli.localCli, env });
  return {
    env,
    windows: host.windows,
    system: host.system,
    controller: app.controller,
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
    cli: {
      status: () => installer.status(),
      install: () => installer.installForSettings(),
      takeNotice: () => cliAtLaunch.takeNotice(),
    },
    moveMachineToHosted: () => moveToHosted(cli.localCli(), env),
    declineMachineMove: () => markSignInAsked(env),
    setUpLocal: (onLine, { move }) =>
      setUpLocal({
        env,
        install: installer.canInstall ? () => installer.install() : undefined,
        fallback: cli.cliCommand(),
        onLine,
        move,
      }),
    repositories: repositoryServices(app),
    firstRun: firstRunServices(app),
    runtime: runtimeServices(app),
    team: teamServices(app),
    linear: new LocalLinear({ env }),
    issues: new IssueShareService({ cli: cli.localCli, env }),
    sessionInvites: app.invites,
    teammates,
    teammatesLive: new TeammatesLiveService({ env }),
    teammateJoin: app.joins,
    why: new WhyService({ cli: cli.localCli, env, published: teammates }),
    outbox: parkedWrites(env),
  };
}
