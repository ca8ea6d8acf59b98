import type { MenuItem } from "../host.ts";
import { type KeyPress, keyPress, keyText, type Platform } from "./menu-keys.ts";
import { existsOn, standardKeys, standardLabel } from "./standard-actions.ts";

/** An item as it is drawn, in a page or by a panel. */
export interface DrawnItem {
  id: number;
  kind: "normal" | "separator" | "checkbox" | "radio";
  label: string;
  /** As the keyboard labels it, "" for none. */
  key: string;
  enabled: boolean;
  checked: boolean;
  items: DrawnItem[];
}

/** A press that runs an item. */
export interface MenuKey extends KeyPress {
  id: number;
}

/**
 * A menu whose items have numbers. A number keeps its meaning when the menu is replaced,
 * so a click on a menu that is still drawn as it was before never runs another item.
 */
export class NumberedMenu {
  readonly #platform: Platform;
  readonly #numbers = new Map<string, number>();
  #items = new Map<number, MenuItem>();
  #drawn: DrawnItem[] = [];

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get drawn(): DrawnItem[] {
    return this.#drawn;
  }

  /** Answers whether it looks or works otherwise than before: most new menus are the same. */
  replace(menu: MenuItem[]): boolean {
    const before = JSON.stringify([this.#drawn, this.keys()]);
    this.#items = new Map();
    this.#drawn = this.#draw(menu, "");
    return JSON.stringify([this.#drawn, this.keys()]) !== before;
  }

  /** The item to run for a number; nothing when it is gone or disabled by now. */
  find(id: number): MenuItem | undefined {
    const item = this.#items.get(id);
    return item?.enabled === false ? undefined : item;
  }

  /** The presses that the menu itself answers, also those of hidden items. */
  keys(): MenuKey[] {
    return [...this.#items].flatMap(([id, item]) =>
      registeredKeys(item, this.#platform).map((key) => ({ id, ...keyPress(key, this.#platform) })),
    );
  }

  #draw(menu: MenuItem[], parent: string): DrawnItem[] {
    const seen = new Map<string, number>();
    const drawn = menu.flatMap((item) => {
      if (item.does && !existsOn(this.#platform, item.does)) return [];
      const name = `${parent}/${item.kind ?? ""}:${item.does ?? ""}:${item.label ?? ""}`;
      const count = seen.get(name) ?? 0;
      seen.set(name, count + 1);
      const path = `${name}:${count}`;
      const id = this.#numberOf(path);
      this.#items.set(id, item);
      const items = this.#draw(item.items ?? [], path);
      return item.hidden ? [] : [this.#drawItem(id, item, items)];
    });
    return drawn.filter((item, at) => item.kind !== "separator" || separates(drawn, at));
  }

  #drawItem(id: number, item: MenuItem, items: DrawnItem[]): DrawnItem {
    const key = item.key ?? (item.does && standardKeys(item.does, this.#platform).keys[0]);
    return {
      id,
      kind: item.kind ?? "normal",
      label: labelOf(item),
      key: key ? keyText(key, this.#platform) : "",
      enabled: item.enabled !== false,
      checked: item.checked === true,
      items,
    };
  }

  #numberOf(path: string): number {
    const number = this.#numbers.get(path) ?? this.#numbers.size + 1;
    this.#numbers.set(path, number);
    return number;
  }
}

export function labelOf(item: MenuItem): string {
  return item.label ?? (item.does ? standardLabel(item.does) : "");
}

/** The keys that run an item by themselves; all others go to the page. */
export function registeredKeys(item: MenuItem, platform: Platform): string[] {
  if (item.enabled === false || item.keyIs === "shown") return [];
  if (item.key) return [item.key];
  if (!item.does) return [];
  const { keys, byBrowser } = standardKeys(item.does, platform);
  return byBrowser ? [] : keys;
}

/** Items that are left out must not leave two separators in a row, or one at an end. */
function separates(items: DrawnItem[], at: number): boolean {
  const next = items[at + 1];
  return at > 0 && next !== undefined && next.kind !== "separator";
}
