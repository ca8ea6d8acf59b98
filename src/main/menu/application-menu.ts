import type { DesktopHost } from "@quillmere/desktop-host/host.ts";
import { DOCS_URL, LOCAL_TEAMS_GUIDE_URL } from "@quillmere/schema/docs-site.ts";
import type { CliInstaller } from "../cli/cli-installer.ts";
import { openOutside } from "../links/open-outside.ts";
import { complain } from "../log.ts";
import type { RuntimeHost } from "../runtime/runtime-host.ts";
import type { ShellController } from "../shell/shell-controller.ts";
import { webPathUrl } from "../shell/web-urls.ts";
import type { Updater } from "../updates/updater.ts";
import type { AppWindows } from "../windows/app-windows.ts";
import type { Navigation } from "../windows/navigation.ts";
import { appMenuTemplate } from "./app-menu.ts";
import type { MenuActions } from "./menu-actions.ts";
import { problemMailUrl } from "./report-problem.ts";

export interface ApplicationMenuOptions extends Pick<MenuActions, "signIn" | "showPrefs"> {
  host: DesktopHost;
  controller: ShellController;
  windows: AppWindows;
  navigation: Navigation;
  runtime: RuntimeHost;
  updater: Updater;
  installer: CliInstaller;
}

/** The menu bar. It keeps nothing: each build starts from what the app shows now. */
export class ApplicationMenu {
  readonly #options: ApplicationMenuOptions;
  readonly #actions: MenuActions;
  #isBuilt = false;
  /** As the menu shows it. */
  #accepting: boolean | undefined;

  constructor(options: ApplicationMenuOptions) {
    const { host, controller, windows, navigation, updater } = options;
    const { system } = host;
    const opens = (url: string) => () => openOutside(system, url);
    this.#options = options;
    this.#actions = {
      ...options,
      openRoute: (route) => navigation.openRoute(route),
      command: (command) => navigation.sendCommand(command),
      newWindow: () => windows.openSecondary(),
      openInBrowser: () => openOutside(system, webPathUrl(controller.getState().webUrl, undefined)),
      checkForUpdates: () => void updater.check(),
      switchBackend: (backend) => controller.switchBackend(backend),
      switchLocalWorkspace: (orgId) => controller.switchLocalWorkspace(orgId),
      switchHostedWorkspace: (orgId) => controller.switchHostedWorkspace(orgId),
      openTeamGuide: opens(LOCAL_TEAMS_GUIDE_URL),
      signOut: () => void controller.signOutAndRevoke(),
      setAccepting: (accepting) => void this.#setAccepting(accepting),
      openDocs: opens(DOCS_URL),
      reportProblem: opens(problemMailUrl(system.facts)),
      installCommand: () => {
        this.#installCommand().catch((error) => complain(`[cli] ${error.message}`));
      },
    };
  }

  build(): void {
    const { host, controller, runtime } = this.#options;
    const { platform } = host.system.facts;
    this.#accepting = runtime.isAccepting();
    const state = { platform, shell: controller.getState(), accepting: this.#accepting };
    host.menu.setApplicationMenu(appMenuTemplate(state, this.#actions));
    this.#isBuilt = true;
  }

  /** What it shows has changed. Before the first build there is nothing to renew. */
  refresh(): void {
    if (this.#isBuilt) this.build();
  }

  /** The runtime has news, of which the menu shows one thing. */
  followRuntime(): void {
    if (this.#options.runtime.isAccepting() !== this.#accepting) this.refresh();
  }

  async #setAccepting(accepting: boolean): Promise<void> {
    await this.#options.runtime.setAccepting(accepting).catch(() => {});
    this.build();
  }

  async #installCommand(): Promise<void> {
    const { host, installer, windows } = this.#options;
    const { failed, message, detail } = await installer.installFromMenu();
    await host.dialogs.ask({
      kind: failed ? "warning" : "information",
      message,
      detail: detail || undefined,
      buttons: ["OK"],
      defaultButton: 0,
      closeButton: 0,
      parent: host.windows.focused() ?? windows.main,
    });
  }
}
