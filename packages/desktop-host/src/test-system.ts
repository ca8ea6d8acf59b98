import type { Off, System } from "./host.ts";
import { Listeners } from "./listeners.ts";

export class FakeSystem implements System {
  facts: System["facts"] = {
    platform: "linux",
    arch: "x64",
    version: "1.2.3",
    packaged: false,
    argv: ["/usr/bin/node", "/app/main.ts"],
    executable: "/usr/bin/node",
    appFolder: "/app",
    resourcesFolder: "/app/resources",
  };
  profileFolder = "/home/person/.config/Quillmere";

  /** Another instance holds the profile. */
  otherInstance = false;
  started: { unseen: boolean } | undefined;
  scheme: string[] | undefined;
  /** The status of the first exit. The code under test runs on after it, so it must return there. */
  exitStatus: number | undefined;
  clipboard = "";
  /** Addresses handed to the system's own programs, oldest first. */
  opened: string[] = [];
  /** Set: the system refuses to open an address. */
  openFailure: Error | undefined;
  idle = 0;
  battery = false;
  badge = 0;
  dockIconHidden = false;
  dictating = false;

  readonly #linkListeners = new Listeners<[string]>();
  readonly #activateListeners = new Listeners();
  readonly #themeListeners = new Listeners();
  readonly #quitGates = new Set<{ allow: () => boolean }>();
  #secondLaunch: ((argv: string[]) => unknown) | undefined;
  #systemDark = false;
  #forced: "light" | "dark" | null = null;

  async claimInstance(second: (argv: string[]) => unknown): Promise<boolean> {
    if (this.otherInstance) return false;
    this.#secondLaunch = second;
    return true;
  }

  async claimScheme(command: string[]): Promise<void> {
    this.scheme = command;
  }

  async start(options: { unseen: boolean }): Promise<void> {
    this.started = options;
  }

  onOpenLink(listener: (url: string) => void): Off {
    return this.#linkListeners.add(listener);
  }

  onActivate(listener: () => void): Off {
    return this.#activateListeners.add(listener);
  }

  onQuitRequest(allow: () => boolean): Off {
    const gate = { allow };
    this.#quitGates.add(gate);
    return () => {
      this.#quitGates.delete(gate);
    };
  }

  quit(): void {
    const answers = [...this.#quitGates].map(({ allow }) => allow());
    if (!answers.includes(false)) this.exit(0);
  }

  exit(status: number): never {
    this.exitStatus ??= status;
    // Throwing would look like a failure to the code under test, so this does come back.
    return undefined as never;
  }

  get dark(): boolean {
    return this.#forced ? this.#forced === "dark" : this.#systemDark;
  }

  forceTheme(theme: "light" | "dark" | null): void {
    this.#changeTheme(() => {
      this.#forced = theme;
    });
  }

  onThemeChange(listener: () => void): Off {
    return this.#themeListeners.add(listener);
  }

  async idleSeconds(): Promise<number> {
    return this.idle;
  }

  async onBattery(): Promise<boolean> {
    return this.battery;
  }

  async copyText(text: string): Promise<void> {
    this.clipboard = text;
  }

  async openOutside(url: string): Promise<void> {
    if (this.openFailure) throw this.openFailure;
    this.opened.push(url);
  }

  setBadge(count: number): void {
    this.badge = count;
  }

  hideDockIcon(): void {
    this.dockIconHidden = true;
  }

  startDictation(): void {
    this.dictating = true;
  }

  /** The person starts the app again while it runs. Answers what the app said to that. */
  launchAgain(...args: string[]): unknown {
    return this.#secondLaunch?.([...this.facts.argv.slice(0, 2), ...args]);
  }

  /** The system hands a link over, as macOS does. */
  openLink(url: string): void {
    this.#linkListeners.tell(url);
  }

  /** A click on the dock icon. */
  activate(): void {
    this.#activateListeners.tell();
  }

  /** The person changes the theme of the whole system. */
  changeTheme(theme: "light" | "dark"): void {
    this.#changeTheme(() => {
      this.#systemDark = theme === "dark";
    });
  }

  #changeTheme(change: () => void): void {
    const before = this.dark;
    change();
    if (this.dark !== before) this.#themeListeners.tell();
  }
}
