import type { FolderOptions } from "../dialogs/folder-picker.ts";
import type { Platform } from "../frame/menu-keys.ts";
import type { HostWindow, MenuItem, StandardAction } from "../host.ts";
import { Helper, type HelperOptions } from "./helper.ts";
import type { AskedFolders } from "./helper-messages.ts";
import { HelperTray } from "./helper-tray.ts";
import { pickFoldersOnMac } from "./mac-folders.ts";

export interface NativeDesktopOptions {
  platform: Platform;
  /** What `helperCommand` tells. */
  helper: Pick<HelperOptions, "command" | "opening">;
  env: NodeJS.ProcessEnv;
  /** The process that the system takes for the app. */
  processId(): Promise<number>;
  /** Runs an item that the person chose in the tray. */
  run(item: MenuItem): void;
  log(line: string): void;
}

/** What macOS and Windows show of the app beside its windows. */
export class NativeDesktop {
  readonly tray: HelperTray;
  readonly #helper: Helper;
  readonly #platform: Platform;
  readonly #env: NodeJS.ProcessEnv;
  readonly #processId: () => Promise<number>;
  readonly #ended = new AbortController();
  #picking: PromiseWithResolvers<string[] | undefined> | undefined;

  constructor({ platform, helper, env, processId, run, log }: NativeDesktopOptions) {
    this.#platform = platform;
    this.#env = env;
    this.#processId = processId;
    this.#helper = new Helper({
      ...helper,
      env,
      hear: ({ item, folders }) => {
        if (item !== undefined) this.tray.choose(item);
        if (folders !== undefined) this.#answer(folders ?? undefined);
      },
      onEnd: () => this.#answer(undefined),
      log,
    });
    this.tray = new HelperTray({ helper: this.#helper, platform, run });
  }

  /** "mac-hide" and its like: macOS hides or shows the apps that run. */
  async changeApps(does: StandardAction): Promise<void> {
    this.#helper.act({ apps: { does, app: await this.#processId() } });
  }

  /** Lays a small picture over the app's buttons in the taskbar of Windows. */
  async setOverlay(...[picture, description]: Parameters<HostWindow["setOverlay"]>): Promise<void> {
    const pixels = picture && Buffer.from(picture).toString("base64");
    const browser = await this.#processId();
    this.#helper.show({ overlay: { pixels, description, browser } });
  }

  /** Two who ask at once share one dialog. Nothing when this system shows none. */
  pickFolders({ title, message, button, several }: FolderOptions): Promise<string[] | undefined> {
    if (!this.#picking) {
      this.#picking = Promise.withResolvers();
      void this.#askForFolders({ title, message, button, several });
    }
    return this.#picking.promise;
  }

  async #askForFolders(asked: AskedFolders): Promise<void> {
    if (this.#platform === "darwin") {
      this.#answer(await pickFoldersOnMac(asked, this.#env, this.#ended.signal));
    } else {
      this.#helper.act({ folders: { ...asked, browser: await this.#processId() } });
    }
  }

  #answer(folders: string[] | undefined): void {
    this.#picking?.resolve(folders);
    this.#picking = undefined;
  }

  stop(): void {
    this.#answer([]);
    this.#ended.abort();
    this.#helper.stop();
  }
}
