import type { DesktopHost, HostWindow } from "@quillmere/desktop-host/host.ts";
import type { AppConfig } from "../../shared/app-config.ts";
import { pickedRepository } from "../repositories/picked-folder.ts";
import { addRepo, removeRepo } from "../shell/config-changes.ts";
import type { ConfigFile } from "../shell/config-file.ts";
import { editContextMenu } from "../windows/edit-menu.ts";
import { groundColor } from "../windows/ground.ts";

export interface PreferencesOptions {
  host: Pick<DesktopHost, "windows" | "dialogs" | "system">;
  config: ConfigFile;
  /** Whether an address is the preferences page. */
  isOwnUrl: (url: string) => boolean;
  present: (window: HostWindow) => void;
  mainWindow: () => HostWindow | undefined;
  /** The list of watched folders has changed. */
  onRepos: () => void;
}

/** The small window that edits the app's own list of watched repositories. There is one at most. */
export class PreferencesWindow {
  readonly #options: PreferencesOptions;
  #window: HostWindow | undefined;

  constructor(options: PreferencesOptions) {
    this.#options = options;
    this.#answer("prefs:get", () => options.config.current);
    this.#answer("prefs:add-repo", () => this.#addRepo());
    this.#answer("prefs:remove-repo", (repo) => {
      if (typeof repo === "string") this.#change((config) => removeRepo(config, repo));
      return this.#tell();
    });
  }

  show(): void {
    const { host, present } = this.#options;
    if (this.#window) {
      present(this.#window);
      return;
    }
    const window = host.windows.create({
      page: "preferences.html",
      title: "Quillmere Preferences",
      width: 520,
      height: 440,
      background: groundColor(host.system.dark).background,
    });
    this.#window = window;
    window.onRightClick(editContextMenu);
    window.on("first-frame", () => present(window));
    window.on("closed", () => {
      this.#window = undefined;
    });
  }

  async #addRepo(): Promise<AppConfig> {
    const { host, mainWindow } = this.#options;
    const [folder] = await host.dialogs.pickFolders({
      message: "Choose a repo for Quillmere to watch",
      several: false,
      parent: this.#window ?? mainWindow() ?? null,
    });
    if (folder) this.#change((config) => addRepo(config, pickedRepository(folder)));
    return this.#tell();
  }

  #change(next: (config: AppConfig) => AppConfig): void {
    const { config, onRepos } = this.#options;
    config.write(next(config.current));
    onRepos();
  }

  #tell(): AppConfig {
    const { current } = this.#options.config;
    void this.#window?.send("prefs:config", current);
    return current;
  }

  #answer(channel: string, handler: (argument: unknown) => unknown): void {
    const { host, isOwnUrl } = this.#options;
    host.windows.answer(channel, ({ url }, argument) => {
      if (!isOwnUrl(url)) throw new Error("Refused: not the preferences window.");
      return handler(argument);
    });
  }
}
