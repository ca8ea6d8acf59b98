import type { CliInstallState, InstallNotice } from "@quillmere/schema/bridge/cli-install.ts";
import type { ActionResult } from "../../shared/channels.ts";
import {
  type CliInstallOutcome,
  cliInstallStatus,
  type InstallFacts,
  installCli,
} from "./install-cli.ts";
import { cliNotice, type MenuInstallReport, menuInstallReport } from "./install-notice.ts";
import { serialQueue } from "./serial-queue.ts";

interface LaunchInstall {
  notice: InstallNotice | undefined;
  /** This computer need not be treated as new at the next launch. */
  done: boolean;
  /** Nothing when this app carries no release of the command. */
  outcome: CliInstallOutcome | undefined;
}

/**
 * Every install of the command that the app does. One runs after the other: two at once would both
 * add the line to the person's start-up file.
 */
export class CliInstaller {
  readonly #facts: () => InstallFacts;
  readonly #queue = serialQueue();

  /** The facts are read anew for each use. */
  constructor(facts: () => InstallFacts) {
    this.#facts = facts;
  }

  /** This app carries a release that it could install. */
  get canInstall(): boolean {
    return this.#facts().bundled !== undefined;
  }

  status(): Promise<CliInstallState> {
    return cliInstallStatus(this.#facts());
  }

  /** Installs the command and lets new terminals find it. */
  install(): Promise<CliInstallOutcome> {
    return this.#queue(() => installCli(this.#facts(), { modifyPath: true }));
  }

  /** For Settings, which shows how things stand then. */
  async installForSettings(): Promise<ActionResult<{ lines: string[]; view: CliInstallState }>> {
    const outcome = await this.install();
    return outcome.ok ? { ok: true, lines: outcome.lines, view: await this.status() } : outcome;
  }

  async installFromMenu(): Promise<MenuInstallReport> {
    return menuInstallReport(await this.install(), this.#facts().env);
  }

  /**
   * The first launch installs the command, whichever way the person goes on. Later ones only bring an
   * older release up to date: a command that the person removed stays removed.
   */
  async launch({ firstLaunch }: { firstLaunch: boolean }): Promise<LaunchInstall> {
    if (!this.canInstall) return { notice: undefined, done: false, outcome: undefined };
    if (!firstLaunch) {
      const refresh = () => installCli(this.#facts(), { ifInstalled: true });
      return { notice: undefined, done: true, outcome: await this.#queue(refresh) };
    }
    const outcome = await this.install();
    return { notice: cliNotice(outcome, this.#facts().env), done: outcome.ok, outcome };
  }
}
