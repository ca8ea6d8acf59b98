import type { BusSource, SessionBus } from "../bus/bus.ts";
import type { MenuItem, Off, Tray } from "../host.ts";
import { type Pixels, pngPixels } from "./png-pixels.ts";
import { type SymbolicIcon, writeSymbolicIcon } from "./symbolic-icon.ts";
import { TRAY_MENU_PATH, TrayMenu } from "./tray-menu.ts";

interface TrayOptions {
  /** Names the icon for panels: "Quillmere". */
  name: string;
  pid: number;
  /** The app's own, for the icon as a file. */
  folder(): string;
  bus: BusSource;
  /** The desktop's own theme, whatever the app was made to use. */
  theme: { isDark(): boolean; onChange(listener: () => void): Off };
  /** Runs a menu item that the person chose. */
  run(item: MenuItem): void;
  log(line: string): void;
}

const WATCHER = {
  service: "org.kde.StatusNotifierWatcher",
  path: "/StatusNotifierWatcher",
  interface: "org.kde.StatusNotifierWatcher",
};

/**
 * The inks that panels use for their own symbols, as red, green and blue: for panels that take only
 * pixels. A dark panel on a light desktop is not known here.
 */
const ON_LIGHT = [74, 76, 82] as const;
const ON_DARK = [235, 236, 239] as const;

/** The icon in the desktop's panel. It asks every panel that starts later as well. */
export class DesktopTray implements Tray {
  readonly #options: TrayOptions;
  readonly #menu: TrayMenu;
  #images: Pixels[] = [];
  #isTemplate = false;
  #symbolic: SymbolicIcon | undefined;
  #tooltip = "";
  #title = "";
  #tell: (signal: string, ...values: unknown[]) => void = () => {};

  constructor(options: TrayOptions) {
    this.#options = options;
    this.#menu = new TrayMenu((item) => options.run(item));
  }

  create(images: { scale: number; png: Uint8Array }[], template: boolean): void {
    this.#images = images.map(({ png }) => pngPixels(png));
    this.#isTemplate = template;
    const largest = images.at(-1);
    if (template && largest) {
      this.#symbolic = writeSymbolicIcon(this.#options.folder(), this.#options.name, largest.png);
    }
    this.#appear().catch((error) =>
      this.#options.log(`The tray icon is missing: ${error.message}`),
    );
  }

  update({ tooltip, title, items }: { tooltip: string; title: string; items: MenuItem[] }): void {
    this.#menu.replace(items);
    if (tooltip !== this.#tooltip) {
      this.#tooltip = tooltip;
      this.#tell("NewToolTip");
    }
    if (title !== this.#title) {
      this.#title = title;
      this.#tell("NewTitle");
    }
  }

  async #appear(): Promise<void> {
    const { bus: connect, pid, theme, log } = this.#options;
    const bus = await connect();
    if (!bus) return log("There is no session bus, so no icon shows.");
    const name = `org.kde.StatusNotifierItem-${pid}-1`;
    this.#menu.publish(bus);
    this.#publish(bus);
    await bus.takeName(name);
    theme.onChange(() => this.#tell("NewIcon"));
    await bus.whenPresent(WATCHER.service, () => {
      bus
        .call({ ...WATCHER, member: "RegisterStatusNotifierItem", types: "s", values: [name] })
        .catch((error) => log(`The tray icon is missing: ${error.message}`));
    });
    if (!(await bus.ownerOf(WATCHER.service))) log("No panel here shows tray icons.");
  }

  #publish(bus: SessionBus): void {
    const text = (value: () => string) => ({ type: "s", read: value });
    const none = { type: "a(iiay)", read: () => [] };
    const ignored = { gives: "", run: () => {} };
    this.#tell = bus.publish({
      path: "/StatusNotifierItem",
      interface: "org.kde.StatusNotifierItem",
      properties: {
        Category: text(() => "ApplicationStatus"),
        Id: text(() => this.#options.name),
        Title: text(() => this.#title || this.#options.name),
        Status: text(() => "Active"),
        WindowId: { type: "i", read: () => 0 },
        IconThemePath: text(() => this.#symbolic?.themePath ?? ""),
        IconName: text(() => this.#symbolic?.name ?? ""),
        IconPixmap: { type: "a(iiay)", read: () => this.#pixmaps() },
        OverlayIconName: text(() => ""),
        OverlayIconPixmap: none,
        AttentionIconName: text(() => ""),
        AttentionIconPixmap: none,
        AttentionMovieName: text(() => ""),
        ToolTip: { type: "(sa(iiay)ss)", read: () => ["", [], this.#tooltip, ""] },
        // A left click opens the menu too.
        ItemIsMenu: { type: "b", read: () => true },
        Menu: { type: "o", read: () => TRAY_MENU_PATH },
      },
      methods: {
        Activate: { takes: "ii", ...ignored },
        SecondaryActivate: { takes: "ii", ...ignored },
        ContextMenu: { takes: "ii", ...ignored },
        Scroll: { takes: "is", ...ignored },
      },
      signals: {
        NewTitle: "",
        NewIcon: "",
        NewAttentionIcon: "",
        NewOverlayIcon: "",
        NewToolTip: "",
        NewStatus: "s",
      },
    });
  }

  #pixmaps(): [width: number, height: number, argb: Buffer][] {
    const ink = this.#options.theme.isDark() ? ON_DARK : ON_LIGHT;
    return this.#images.map(({ width, height, rgba }) => [
      width,
      height,
      argbOf(rgba, this.#isTemplate ? ink : undefined),
    ]);
  }
}

/** Panels want alpha first. A template's own colours say nothing: it is drawn in one ink. */
function argbOf(rgba: Uint8Array, ink?: readonly [number, number, number]): Buffer {
  const argb = Buffer.alloc(rgba.length);
  for (let at = 0; at < rgba.length; at += 4) {
    const colour = ink ?? rgba.subarray(at, at + 3);
    argb.set([rgba[at + 3] ?? 0, ...colour], at);
  }
  return argb;
}
