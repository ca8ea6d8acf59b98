import { NumberedMenu } from "../frame/menu.ts";
import type { Platform } from "../frame/menu-keys.ts";
import type { MenuItem, Tray } from "../host.ts";
import type { Helper } from "./helper.ts";
import type { ShownTray } from "./helper-messages.ts";

interface HelperTrayOptions {
  helper: Pick<Helper, "show">;
  platform: Platform;
  /** Runs a menu item that the person chose. */
  run(item: MenuItem): void;
}

/** The icon in the menu bar of macOS or in the taskbar of Windows. */
export class HelperTray implements Tray {
  readonly #options: HelperTrayOptions;
  readonly #menu: NumberedMenu;
  #shown: ShownTray = { images: [], isTemplate: false, tooltip: "", title: "", items: [] };

  constructor(options: HelperTrayOptions) {
    this.#options = options;
    this.#menu = new NumberedMenu(options.platform);
  }

  create(images: { scale: number; png: Uint8Array }[], isTemplate: boolean): void {
    const packed = images.map(({ scale, png }) => ({
      scale,
      png: Buffer.from(png).toString("base64"),
    }));
    this.#show({ images: packed, isTemplate });
  }

  update({ tooltip, title, items }: { tooltip: string; title: string; items: MenuItem[] }): void {
    this.#menu.replace(items);
    this.#show({ tooltip, title, items: this.#menu.drawn });
  }

  /** The person chose an item by its number. It may be gone by now. */
  choose(id: number): void {
    const item = this.#menu.find(id);
    if (item) this.#options.run(item);
  }

  /** Before it has a picture there is no icon. */
  #show(change: Partial<ShownTray>): void {
    this.#shown = { ...this.#shown, ...change };
    if (this.#shown.images.length > 0) this.#options.helper.show({ tray: this.#shown });
  }
}
