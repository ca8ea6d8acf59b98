import type { HostWindow, MenuItem, Off, RightClick } from "../host.ts";
import { Listeners, NamedListeners } from "../listeners.ts";

type WindowEvent = Parameters<HostWindow["on"]>[0];
type LinkKind = "new-window" | "navigation";

/** The state that a window has before it is there. */
export const newWindowState = () => ({
  destroyed: false,
  loaded: false,
  visible: false,
  minimized: false,
  maximized: false,
  fullScreen: false,
});

/** Who hears a window's events, links and right-clicks, whatever shows the window. */
export class WindowListeners {
  readonly #events = new NamedListeners<WindowEvent>();
  readonly #links = new Listeners<[string, LinkKind]>();
  #buildMenu: ((spot: RightClick) => MenuItem[]) | undefined;

  on(event: WindowEvent, listener: () => void): Off {
    return this.#events.on(event, listener);
  }

  onLink(listener: (url: string, kind: LinkKind) => void): Off {
    return this.#links.add(listener);
  }

  onRightClick(build: (spot: RightClick) => MenuItem[]): Off {
    this.#buildMenu = build;
    return () => {
      if (this.#buildMenu === build) this.#buildMenu = undefined;
    };
  }

  tell(event: WindowEvent): void {
    this.#events.tell(event);
  }

  /** The page asks for an address outside the app's own pages. */
  followLink(url: string, kind: LinkKind = "navigation"): void {
    this.#links.tell(url, kind);
  }

  /** What a right-click there offers; empty: no menu. */
  menuAt(spot: RightClick): MenuItem[] {
    return this.#buildMenu?.(spot) ?? [];
  }
}
