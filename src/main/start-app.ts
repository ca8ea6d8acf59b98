import path from "node:path";
import type { DesktopHost } from "@quillmere/desktop-host/host.ts";
import { deepLinkFromArgv, parseDeepLink } from "../shared/deep-links.ts";
import { type App, assembleApp } from "./app.ts";
import { type Launch, type LaunchOptions, prepareLaunch } from "./launch.ts";
import { watchLocalDaemon } from "./local-daemon/watch-local-daemon.ts";
import { complain, say } from "./log.ts";
import { SIGNAL_STAGING_WAIT_MS } from "./quit/quit.ts";
import { quitOnSignals } from "./quit/quit-on-signals.ts";
import { checkCli, smokeLine } from "./smoke.ts";
import { startShell } from "./start-shell.ts";
import { capturePage } from "./windows/capture.ts";

const AUTH_POLL_MS = 60_000;

/** One app runs for each profile: a second one hands over what it was started with, and ends. */
export async function startApp(options: LaunchOptions): Promise<App | undefined> {
  const launch = prepareLaunch(options);
  const { host, mode, agentPath } = launch;
  const { system } = host;
  const isFirst = await system.claimInstance((argv) => app.links.followLaunch(argv));
  if (!isFirst) return system.exit(0);

  // The browser starts while the app puts itself together.
  const showing = startShowing(launch);
  const app = assembleApp(launch);
  listen(app);
  startShell(app);
  await showing;

  if (mode.background && system.facts.platform === "darwin") system.hideDockIcon();
  app.links.beginShowing();
  app.menu.build();
  app.tray.create();
  if (!mode.smoke) void agentPath.then(() => app.quit.isQuitting || app.runtime.start());
  if (mode.capturePath !== null) await runCapture(app, mode.capturePath);
  else if (mode.smoke) runSmoke(app);
  else runNormally(app);
  return app;
}

/** Settles when windows can be made. */
function startShowing({ host, env, mode }: Launch): Promise<void> {
  const { system } = host;
  const isUnseen = mode.smoke || mode.capturePath !== null;
  const hasDisplay = system.facts.platform !== "linux" || env.DISPLAY || env.WAYLAND_DISPLAY;
  if (!isUnseen && !hasDisplay) {
    say(
      "There is no display here, so the windows stay hidden. For a picture of one, run: QUILLMERE_DESKTOP_CAPTURE=window.png npm start",
    );
  }
  return system.start({ unseen: isUnseen || !hasDisplay });
}

/** Hears links, signals and the system's own requests from now on. */
function listen({ launch, links, quit, windows }: App): void {
  const { system } = launch.host;
  claimLinks(system);
  system.onOpenLink((url) => links.follow(url));
  const coldLink = deepLinkFromArgv(system.facts.argv);
  if (coldLink) links.follow(coldLink);
  quitOnSignals(launch.process, {
    quit: () => void quit.finish("signal", SIGNAL_STAGING_WAIT_MS),
    exitNow: () => system.exit(0),
  });
  system.onQuitRequest(() => quit.request());
  system.onActivate(() => windows.showMain());
}

/** The desktop hands the app's links to the program that runs now. */
function claimLinks(system: DesktopHost["system"]): void {
  const { facts } = system;
  const [, script] = facts.argv;
  const isScript = !facts.packaged && script !== undefined;
  const command = [facts.executable, ...(isScript ? [path.resolve(script)] : [])];
  system
    .claimScheme(command)
    .catch((error) => complain(`[links] the desktop opens none: ${error}`));
}

async function runCapture(app: App, file: string): Promise<void> {
  const { launch, windows, navigation, runtime, watching } = app;
  const { system } = launch.host;
  const route = parseDeepLink(launch.mode.captureRoute);
  if (route) navigation.setPendingRoute(route);
  windows.showMain();
  try {
    if (windows.main) say(await capturePage(windows.main, file));
  } catch (error) {
    complain(`capture: failed: ${error instanceof Error ? error.message : error}`);
    return system.exit(1);
  }
  await Promise.allSettled([runtime.stop(), watching.stopAll()]);
  return system.exit(0);
}

function runSmoke({ launch, cli, config, controller, windows }: App): void {
  const { system } = launch.host;
  const { works, line } = checkCli(cli.cliCommand());
  windows.showMain();
  say(smokeLine(controller.getState(), line, config.config.repos.length));
  system.exit(system.facts.packaged && !works ? 1 : 0);
}

function runNormally(app: App): void {
  app.windows.showMain();
  app.watching.applyRepos();
  app.refreshAuth();
  setInterval(app.refreshAuth, AUTH_POLL_MS).unref();
  watchLocalDaemon(app);
}
