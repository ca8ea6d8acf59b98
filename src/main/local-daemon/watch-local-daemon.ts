import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { localPaths, socketHurdle } from "@quillmere/api-client/local-paths.ts";
import { desktopFailure } from "@quillmere/api-client/usage/desktop.ts";
import { homeFolder } from "@quillmere/computer/environment.ts";
import type { App } from "../app.ts";
import { say } from "../log.ts";
import { LocalDaemonWatcher } from "./daemon-watcher.ts";
import { daemonHealthy, socketAnswers } from "./probes.ts";
import { startDaemon } from "./start-daemon.ts";

/**
 * Keeps the Local daemon running while the windows show Local or it captures a repository, wherever that is
 * saved, unless the person has paused.
 */
export function watchLocalDaemon({ launch, cli, controller, watching }: App): void {
  const { env } = launch;
  const { socket } = localPaths(env);
  const isShown = () => {
    const { backend, ready } = controller.getState();
    return backend === "local" && ready;
  };
  const watcher = new LocalDaemonWatcher({
    watching: () => !watching.isPaused && (isShown() || readEnabledRoots(env).length > 0),
    answers: () => socketAnswers(socket),
    healthy: () => daemonHealthy(socket),
    start: () => {
      const hurdle = socketHurdle(socket);
      if (hurdle) throw new Error(hurdle);
      startDaemon(cli.localCli(), homeFolder(env));
    },
    onStatus: (status) => controller.setLocalDaemon(status),
    onStopped: () => desktopFailure("daemonRestart"),
    log: (line) => say(`[local] ${line}`),
  });
  watcher.watch();
  // Who turns to Local need not wait for the next check.
  let wasShown = isShown();
  controller.onState(() => {
    if (isShown() && !wasShown) void watcher.check();
    wasShown = isShown();
  });
}
