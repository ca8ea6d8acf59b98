import { userInfo } from "node:os";
import { showLauncherCount } from "./badge.ts";
import type { BusSource } from "./bus.ts";
import type { Companion } from "./companion.ts";
import type { HostOptions, Off, System } from "./host.ts";
import { claimInstance } from "./instance.ts";
import { claimLinkScheme } from "./link-scheme.ts";
import { Listeners } from "./listeners.ts";
import { log } from "./log.ts";
import { openOutside } from "./open-outside.ts";
import type { DesktopTheme } from "./theme.ts";
import type { Theme } from "./window-page.ts";

export interface DesktopSystemOptions {
  host: HostOptions;
  facts: System["facts"];
  profileFolder: string;
  bus: BusSource;
  theme: DesktopTheme;
  companion(): Promise<Companion>;
  start(options: { unseen: boolean }): Promise<void>;
  forceTheme(theme: Theme | null): void;
  /** Undefined where no X server tells it. */
  idleSeconds(): Promise<number | undefined>;
}

/** The browser tells only whether the computer has been idle this long. */
const IDLE_SECONDS = 300;

export class DesktopSystem implements System {
  readonly facts: System["facts"];
  profileFolder: string;
  readonly #options: DesktopSystemOptions;
  readonly #themeListeners = new Listeners();
  readonly #quitGates = new Set<{ allow: () => boolean }>();
  #forced: Theme | null = null;

  constructor(options: DesktopSystemOptions) {
    this.#options = options;
    this.facts = options.facts;
    this.profileFolder = options.profileFolder;
    options.theme.onChange(() => {
      if (!this.#forced) this.#themeListeners.tell();
    });
  }

  claimInstance(second: (argv: string[]) => void): Promise<boolean> {
    return claimInstance({
      profileFolder: this.profileFolder,
      platform: this.facts.platform,
      env: this.#options.host.env,
      argv: this.facts.argv,
      onSecond: second,
      now: Date.now,
    });
  }

  async claimScheme(command: string[]): Promise<void> {
    if (this.facts.platform !== "linux") return;
    const { name, scheme, icon, env } = this.#options.host;
    const home = env.HOME || userInfo().homedir;
    await claimLinkScheme({ name, scheme, icon, env, home, command });
  }

  start(options: { unseen: boolean }): Promise<void> {
    return this.#options.start(options);
  }

  /** macOS alone hands links over this way; elsewhere they come as arguments. */
  onOpenLink(): Off {
    return () => {};
  }

  /** Only macOS has a dock that tells of clicks. */
  onActivate(): Off {
    return () => {};
  }

  onQuitRequest(allow: () => boolean): Off {
    const gate = { allow };
    this.#quitGates.add(gate);
    return () => this.#quitGates.delete(gate);
  }

  quit(): void {
    const answers = [...this.#quitGates].map(({ allow }) => allow());
    if (!answers.includes(false)) this.exit(0);
  }

  /** The browser ends by itself when our end of the pipe is gone, and saves its storage first. */
  exit(status: number): never {
    process.exit(status);
  }

  get dark(): boolean {
    return this.#forced ? this.#forced === "dark" : this.#options.theme.isDark();
  }

  forceTheme(theme: Theme | null): void {
    const before = this.dark;
    this.#forced = theme;
    this.#options.forceTheme(theme);
    if (this.dark !== before) this.#themeListeners.tell();
  }

  onThemeChange(listener: () => void): Off {
    return this.#themeListeners.add(listener);
  }

  async idleSeconds(): Promise<number> {
    const seconds = await this.#options.idleSeconds();
    if (seconds !== undefined) return seconds;
    const companion = await this.#options.companion();
    const state = await companion.call(
      "(seconds) => chrome.idle.queryState(seconds)",
      IDLE_SECONDS,
    );
    return state === "active" ? 0 : IDLE_SECONDS;
  }

  async onBattery(): Promise<boolean> {
    const companion = await this.#options.companion();
    return companion.inDocument("async () => !(await navigator.getBattery()).charging");
  }

  async copyText(text: string): Promise<void> {
    const companion = await this.#options.companion();
    if (!(await companion.inDocument<boolean>(COPY, text))) {
      throw new Error("The text could not be copied.");
    }
  }

  openOutside(url: string): Promise<void> {
    return openOutside(url, this.facts.platform, this.#options.host.env);
  }

  setBadge(count: number): void {
    const entry = `${this.#options.host.scheme}.desktop`;
    showLauncherCount(this.#options.bus, entry, count).catch((error) => log(`[badge] ${error}`));
  }

  /** macOS only. */
  hideDockIcon(): void {}

  /** macOS only. */
  startDictation(): void {}
}

const COPY = `(text) => {
  const field = document.body.appendChild(document.createElement("textarea"));
  field.value = text;
  field.select();
  const isCopied = document.execCommand("copy");
  field.remove();
  return isCopied;
}`;
