import path from "node:path";
import { CliInstaller } from "./cli/cli-installer.ts";
import { bundledCliPath, cliCommand, localCli } from "./cli/command.ts";
import { CliAtLaunch } from "./cli-at-launch.ts";
import type { Launch } from "./launch.ts";
import { complain, say } from "./log.ts";
import { localRepositoryCounts } from "./repositories/local-memberships.ts";
import { refreshWorkspaces } from "./repositories/refresh-workspaces.ts";
import { realShellDeps } from "./shell/computer/real-shell-deps.ts";
import { ConfigFile } from "./shell/config-file.ts";
import { ShellController } from "./shell/shell-controller.ts";
import { savedChoices } from "./shell/shell-memory.ts";

/** What the app stands on before it has a window: its settings, the shell and the tool. */
export function appBase(launch: Launch) {
  const { host, env, mode, account } = launch;
  const { system } = host;
  const { facts } = system;
  const config = new ConfigFile(path.join(system.profileFolder, "config.json"), { warn: complain });
  const shellDeps = realShellDeps({
    env,
    config,
    openBrowser: (url) => system.openOutside(url),
    refreshWorkspaces: (options) => refreshWorkspaces(env, options),
    localRepositoryCounts: () => localRepositoryCounts(env),
    log: (line) => say(`[shell] ${line}`),
  });
  const installer = new CliInstaller(() => ({
    bundled: bundledCliPath(facts, env),
    env,
    shell: account.shell || env.SHELL,
    platform: facts.platform,
  }));
  return {
    launch,
    config,
    controller: new ShellController(shellDeps, savedChoices(config.config)),
    /** A released app at its normal work: only that updates itself and counts uses. */
    isRelease: facts.packaged && !mode.smoke && mode.capturePath === null,
    cli: {
      cliCommand: () => cliCommand(facts, env),
      localCli: () => localCli(facts, env),
    },
    installer,
    cliAtLaunch: new CliAtLaunch(installer, config),
  };
}
