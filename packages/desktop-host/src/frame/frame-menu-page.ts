import type { DrawnItem } from "./menu.ts";

export interface MenuView {
  /** Hangs a menu from its upper left corner. `byKey`: the first item is chosen at once. */
  open(items: DrawnItem[], corner: { x: number; y: number }, byKey: boolean): void;
  close(): void;
  isOpen(): boolean;
  /** Takes every key while a menu is open. */
  press(event: KeyboardEvent): void;
}

interface Level {
  menu: HTMLElement;
  items: DrawnItem[];
  rows: HTMLElement[];
  at: number;
}

/**
 * Draws menus inside a page. The page keeps its focus, so that Cut or Paste still find their text
 * field. The browser runs its source text: it uses nothing from outside.
 */
export function menuView(
  root: ShadowRoot,
  icon: (path: string) => SVGElement,
  choose: (id: number) => void,
  onClose: () => void,
): MenuView {
  const EDGE = 4;
  const SETTLE_MS = 120;
  let levels: Level[] = [];
  let settling = 0;
  const spoken = create("div", "spoken");
  spoken.role = "status";
  root.append(spoken);

  function create(tag: string, className: string, text = ""): HTMLElement {
    const element = document.createElement(tag);
    element.className = className;
    element.textContent = text;
    return element;
  }

  function canChoose(item: DrawnItem | undefined): boolean {
    return item !== undefined && item.kind !== "separator" && item.enabled;
  }

  function rowOf(item: DrawnItem, hasMarks: boolean): HTMLElement {
    if (item.kind === "separator") {
      const line = create("div", "line");
      line.role = "separator";
      return line;
    }
    const row = create("div", "row");
    const roles = { normal: "menuitem", checkbox: "menuitemcheckbox", radio: "menuitemradio" };
    row.role = roles[item.kind];
    row.ariaDisabled = String(!item.enabled);
    if (item.kind !== "normal") row.ariaChecked = String(item.checked);
    if (hasMarks) {
      const mark = create("span", "mark");
      if (item.checked) mark.append(icon("M5 12.5l4.5 4.5L19 7.5"));
      row.append(mark);
    }
    row.append(create("span", "label", item.label));
    if (item.key) row.append(create("span", "key", item.key));
    if (item.items.length > 0) {
      row.ariaHasPopup = "menu";
      row.ariaExpanded = "false";
      const more = create("span", "more");
      more.append(icon("M9 6l6 6-6 6"));
      row.append(more);
    }
    return row;
  }

  function add(items: DrawnItem[], place: (menu: DOMRect) => { x: number; y: number }): Level {
    const menu = create("div", "menu");
    menu.role = "menu";
    menu.popover = "manual";
    const hasMarks = items.some(({ kind }) => kind === "checkbox" || kind === "radio");
    const level: Level = { menu, items, rows: items.map((item) => rowOf(item, hasMarks)), at: -1 };
    menu.append(...level.rows);
    for (const [at, row] of level.rows.entries()) listen(level, row, at);
    root.append(menu);
    menu.showPopover();
    const { x, y } = place(menu.getBoundingClientRect());
    menu.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - menu.offsetWidth - EDGE))}px`;
    menu.style.top = `${Math.max(EDGE, Math.min(y, innerHeight - menu.offsetHeight - EDGE))}px`;
    levels.push(level);
    return level;
  }

  function listen(level: Level, row: HTMLElement, at: number): void {
    row.addEventListener("pointermove", () => {
      if (level.at === at) return;
      mark(level, canChoose(level.items[at]) ? at : -1);
      clearTimeout(settling);
      // A pointer on its way to a submenu crosses other rows.
      settling = window.setTimeout(() => settle(level, at), SETTLE_MS);
    });
    row.addEventListener("click", () => {
      clearTimeout(settling);
      run(level, at, false);
    });
  }

  function settle(level: Level, at: number): void {
    if (!levels.includes(level)) return;
    const item = level.items[at];
    if (item && item.items.length > 0 && canChoose(item)) openBeside(level, at);
    else closeAfter(level);
  }

  function mark(level: Level, at: number): void {
    level.rows[level.at]?.removeAttribute("data-at");
    level.at = at;
    const row = level.rows[at];
    row?.setAttribute("data-at", "");
    row?.scrollIntoView({ block: "nearest" });
    spoken.textContent = level.items[at]?.label ?? "";
  }

  function openBeside(level: Level, at: number): Level | undefined {
    const item = level.items[at];
    const row = level.rows[at];
    if (!item || !row || row.ariaExpanded === "true") return levels[levels.indexOf(level) + 1];
    closeAfter(level);
    row.ariaExpanded = "true";
    const beside = row.getBoundingClientRect();
    return add(item.items, ({ width }) => {
      const fits = beside.right + width + EDGE <= innerWidth;
      return { x: fits ? beside.right + 8 : beside.left - width - 8, y: beside.top - EDGE };
    });
  }

  function closeAfter(level: Level | undefined): void {
    const kept = level ? levels.indexOf(level) + 1 : 0;
    for (const { menu } of levels.slice(kept)) menu.remove();
    levels = levels.slice(0, kept);
    for (const row of level?.rows ?? []) if (row.ariaExpanded) row.ariaExpanded = "false";
  }

  function run(level: Level, at: number, byKey: boolean): void {
    const item = level.items[at];
    if (!item || !canChoose(item)) return;
    if (item.items.length > 0) {
      const opened = openBeside(level, at);
      if (opened && byKey) step(opened, -1, 1);
      return;
    }
    close();
    choose(item.id);
  }

  /** Marks the next item that can be chosen and begins so, round the ends. */
  function step(level: Level, from: number, by: 1 | -1, beginning = ""): void {
    const count = level.items.length;
    const order = level.items.map((_, tries) => (from + by * (tries + 1) + count * 2) % count);
    const at = order.find((each) => {
      const item = level.items[each];
      return canChoose(item) && item?.label.toLowerCase().startsWith(beginning);
    });
    if (at !== undefined) mark(level, at);
  }

  function close(): void {
    if (levels.length === 0) return;
    clearTimeout(settling);
    closeAfter(undefined);
    spoken.textContent = "";
    onClose();
  }

  function press(event: KeyboardEvent): void {
    const level = levels.at(-1);
    if (!level) return;
    clearTimeout(settling);
    const parent = levels.at(-2);
    const hasMore = (level.items[level.at]?.items.length ?? 0) > 0;
    const keys: Record<string, () => void> = {
      ArrowDown: () => step(level, level.at, 1),
      ArrowUp: () => step(level, Math.max(level.at, 0), -1),
      Home: () => step(level, -1, 1),
      End: () => step(level, 0, -1),
      ArrowRight: () => hasMore && run(level, level.at, true),
      ArrowLeft: () => parent && closeAfter(parent),
      Escape: () => (parent ? closeAfter(parent) : close()),
      Enter: () => run(level, level.at, true),
      " ": () => run(level, level.at, true),
      Alt: close,
      Tab: close,
    };
    const act = keys[event.key];
    if (act) act();
    else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) {
      step(level, level.at, 1, event.key.toLowerCase());
    }
  }

  return {
    open(items, corner, byKey) {
      close();
      const level = add(items, () => corner);
      if (byKey) step(level, -1, 1);
    },
    close,
    isOpen: () => levels.length > 0,
    press,
  };
}
