import type { BusSource } from "./bus.ts";
import type { Companion } from "./companion.ts";
import type { Off } from "./host.ts";
import { Listeners } from "./listeners.ts";

const IS_DARK = `() => matchMedia("(prefers-color-scheme: dark)").matches`;

/** Whether the desktop uses dark colours, as the browser sees it. */
export class DesktopTheme {
  readonly #bus: BusSource;
  readonly #listeners = new Listeners();
  #companion: Companion | undefined;
  #isDark = false;

  constructor(bus: BusSource) {
    this.#bus = bus;
  }

  isDark(): boolean {
    return this.#isDark;
  }

  onChange(listener: () => void): Off {
    return this.#listeners.add(listener);
  }

  /** For each browser that has started. */
  async readFrom(companion: Companion): Promise<void> {
    this.#companion = companion;
    await this.refresh();
  }

  /** Hidden documents are told of no change: whoever hears of one calls this. */
  async refresh(): Promise<void> {
    const isDark = (await this.#companion?.inDocument<boolean>(IS_DARK)) ?? false;
    if (isDark === this.#isDark) return;
    this.#isDark = isDark;
    this.#listeners.tell();
  }

  /** Linux desktops tell of a change on the bus. */
  async watchDesktop(): Promise<void> {
    const settings = {
      service: "org.freedesktop.portal.Desktop",
      path: "/org/freedesktop/portal/desktop",
      interface: "org.freedesktop.portal.Settings",
      member: "SettingChanged",
    };
    const bus = await this.#bus();
    await bus?.listen(settings, (_group, key) => {
      if (key === "color-scheme") this.refresh().catch(() => {});
    });
  }
}
