import type { MenuView } from "./frame-menu-page.ts";
import type { MenuKey } from "./menu.ts";

interface KeysOptions {
  isMac: boolean;
  isBrowserKey: (event: KeyboardEvent) => boolean;
  menu: MenuView;
  /** Gets the id of a menu's item. */
  choose: (id: number) => void;
  openMenu: () => void;
}

export interface FrameKeys {
  /** The presses that menu items answer before the page. */
  set(keys: MenuKey[]): void;
}

/**
 * Takes the keys of the menu before the page gets them, and keeps the browser from acting on those
 * that the page leaves alone. The browser runs its source text: it uses nothing from outside.
 */
export function frameKeys({ isMac, isBrowserKey, menu, choose, openMenu }: KeysOptions): FrameKeys {
  let keys: MenuKey[] = [];
  let isAltAlone = false;

  function stop(event: Event): void {
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  function matches(key: MenuKey, event: KeyboardEvent): boolean {
    return (
      key.number === event.keyCode &&
      key.ctrl === event.ctrlKey &&
      key.alt === event.altKey &&
      key.shift === event.shiftKey &&
      key.meta === event.metaKey
    );
  }

  /** The last listener of all, so that the page has had its turn. */
  function takeLeft(event: KeyboardEvent): void {
    if (!event.defaultPrevented && isBrowserKey(event)) event.preventDefault();
  }

  /** The browser would zoom by the wheel, past the steps of the menu. */
  function keepSize(event: WheelEvent): void {
    if (event.ctrlKey) event.preventDefault();
  }

  window.addEventListener(
    "keydown",
    (event) => {
      // Only while the key is down: a listener that may prevent the wheel slows all scrolling.
      if (event.key === "Control") window.addEventListener("wheel", keepSize, { passive: false });
      // Editing steps that the host asks for arrive as a press without a key, also while the next
      // menu is open.
      if (event.isComposing || event.code === "") return;
      if (menu.isOpen()) {
        stop(event);
        menu.press(event);
        return;
      }
      isAltAlone = event.key === "Alt" && !event.ctrlKey && !event.shiftKey && !event.metaKey;
      const key = keys.find((each) => matches(each, event));
      if (key) {
        stop(event);
        if (!event.repeat) choose(key.id);
        return;
      }
      // Added again on each press, it comes after every listener that the page has by now.
      window.removeEventListener("keydown", takeLeft);
      window.addEventListener("keydown", takeLeft);
    },
    true,
  );
  window.addEventListener(
    "keyup",
    (event) => {
      if (event.key === "Control") window.removeEventListener("wheel", keepSize);
      if (event.key !== "Alt" || !isAltAlone || isMac) return;
      isAltAlone = false;
      stop(event);
      openMenu();
    },
    true,
  );
  const forget = () => {
    isAltAlone = false;
  };
  window.addEventListener("blur", forget);
  window.addEventListener("pointerdown", forget, true);

  return {
    set(next) {
      keys = next;
    },
  };
}
