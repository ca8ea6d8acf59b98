import { messageOf } from "@quillmere/schema/words.ts";
import {
  deepLinkFromArgv,
  parseDeepLink,
  takeLocalWorkspaceLink,
} from "../../shared/deep-links.ts";
import { complain } from "../log.ts";
import type { ShellController } from "../shell/shell-controller.ts";
import type { AppWindows } from "../windows/app-windows.ts";
import type { Navigation } from "../windows/navigation.ts";

export interface DeepLinksOptions {
  windows: Pick<AppWindows, "showMain">;
  navigation: Pick<Navigation, "openRoute" | "setPendingRoute">;
  controller: Pick<ShellController, "switchLocalWorkspace">;
}

/**
 * Follows links of the app's own scheme. They come from any web page: a link only ever picks a
 * screen, or a Local workspace that the app offers.
 */
export class DeepLinks {
  readonly #options: DeepLinksOptions;
  #canShow = false;

  constructor(options: DeepLinksOptions) {
    this.#options = options;
  }

  /** Windows can be shown from now on. Until then a link waits for the main window. */
  beginShowing(): void {
    this.#canShow = true;
  }

  follow(url: string): void {
    const { windows, navigation, controller } = this.#options;
    const isWorkspace = takeLocalWorkspaceLink(url, (orgId) => {
      try {
        controller.switchLocalWorkspace(orgId);
      } catch (error) {
        complain(`[links] the workspace could not be shown: ${messageOf(error)}`);
      }
      if (this.#canShow) windows.showMain();
    });
    if (isWorkspace) return;
    const route = parseDeepLink(url) ?? undefined;
    if (!this.#canShow) navigation.setPendingRoute(route);
    else if (route) navigation.openRoute(route);
    else windows.showMain();
  }

  /** The person started the app again while it runs. */
  followLaunch(argv: readonly string[]): void {
    const url = deepLinkFromArgv(argv);
    if (url) this.follow(url);
    else if (this.#canShow) this.#options.windows.showMain();
  }
}
