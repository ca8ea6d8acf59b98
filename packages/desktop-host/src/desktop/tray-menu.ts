import type { SessionBus } from "../bus/bus.ts";
import { type DrawnItem, NumberedMenu } from "../frame/menu.ts";
import type { MenuItem } from "../host.ts";

export const TRAY_MENU_PATH = "/MenuBar";

type Layout = [id: number, properties: Record<string, unknown>, children: unknown[]];

/** A menu that a panel reads over the bus and draws itself. */
export class TrayMenu {
  readonly #menu = new NumberedMenu("linux");
  readonly #run: (item: MenuItem) => void;
  #revision = 1;
  #tell: (signal: string, ...values: unknown[]) => void = () => {};

  constructor(run: (item: MenuItem) => void) {
    this.#run = run;
  }

  replace(items: MenuItem[]): void {
    if (!this.#menu.replace(items)) return;
    this.#revision += 1;
    this.#tell("LayoutUpdated", this.#revision, 0);
  }

  publish(bus: SessionBus): void {
    const properties = (item: DrawnItem) => this.#properties(item, bus);
    this.#tell = bus.publish({
      path: TRAY_MENU_PATH,
      interface: "com.canonical.dbusmenu",
      properties: {
        Version: { type: "u", read: () => 3 },
        TextDirection: { type: "s", read: () => "ltr" },
        Status: { type: "s", read: () => "normal" },
        IconThemePath: { type: "as", read: () => [] },
      },
      methods: {
        GetLayout: {
          takes: "iias",
          gives: "u(ia{sv}av)",
          run: (parent: number, depth: number) => [
            this.#revision,
            this.#layout(this.#itemAt(parent), depth, bus),
          ],
        },
        GetGroupProperties: {
          takes: "aias",
          gives: "a(ia{sv})",
          run: (ids: number[]) =>
            everyItem(this.#root())
              .filter(({ id }) => ids.length === 0 || ids.includes(id))
              .map((item) => [item.id, properties(item)]),
        },
        GetProperty: {
          takes: "is",
          gives: "v",
          run: (id: number, name: string) =>
            properties(this.#itemAt(id))[name] ?? bus.variant("s", ""),
        },
        Event: {
          takes: "isvu",
          gives: "",
          run: (id: number, event: string) => this.#take(id, event),
        },
        EventGroup: {
          takes: "a(isvu)",
          gives: "ai",
          run: (events: [number, string][]) => {
            for (const [id, event] of events) this.#take(id, event);
            return [];
          },
        },
        AboutToShow: { takes: "i", gives: "b", run: () => false },
        AboutToShowGroup: { takes: "ai", gives: "aiai", run: () => [[], []] },
      },
      signals: {
        ItemsPropertiesUpdated: "a(ia{sv})a(ias)",
        LayoutUpdated: "ui",
        ItemActivationRequested: "iu",
      },
    });
  }

  #take(id: number, event: string): void {
    const item = event === "clicked" ? this.#menu.find(id) : undefined;
    if (item) this.#run(item);
  }

  #root(): DrawnItem {
    return { ...ROOT, items: this.#menu.drawn };
  }

  #itemAt(id: number): DrawnItem {
    return everyItem(this.#root()).find((item) => item.id === id) ?? { ...ROOT, id };
  }

  /** A depth below 0 means the whole menu. */
  #layout(item: DrawnItem, depth: number, bus: SessionBus): Layout {
    const children = depth === 0 ? [] : item.items;
    return [
      item.id,
      this.#properties(item, bus),
      children.map((child) => bus.variant("(ia{sv}av)", this.#layout(child, depth - 1, bus))),
    ];
  }

  #properties(item: DrawnItem, bus: SessionBus): Record<string, unknown> {
    if (item.kind === "separator") return { type: bus.variant("s", "separator") };
    const marks = { checkbox: "checkmark", radio: "radio", normal: "" }[item.kind];
    return {
      // A single underscore would mark the letter after it.
      label: bus.variant("s", item.label.replaceAll("_", "__")),
      enabled: bus.variant("b", item.enabled),
      ...(item.items.length > 0 && { "children-display": bus.variant("s", "submenu") }),
      ...(marks && {
        "toggle-type": bus.variant("s", marks),
        "toggle-state": bus.variant("i", item.checked ? 1 : 0),
      }),
    };
  }
}

const ROOT: DrawnItem = {
  id: 0,
  kind: "normal",
  label: "",
  key: "",
  enabled: true,
  checked: false,
  items: [],
};

function everyItem(item: DrawnItem): DrawnItem[] {
  return [item, ...item.items.flatMap(everyItem)];
}
