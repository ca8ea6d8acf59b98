import type { HostWindow } from "@quillmere/desktop-host/host.ts";
import type { Route } from "@quillmere/schema/places.ts";
import { IPC, type MenuCommand } from "../../shared/channels.ts";
import type { AppWindows } from "./app-windows.ts";

/** Brings routes and menu commands to the window that the person looks at. */
export class Navigation {
  readonly #windows: AppWindows;
  /** Arrived before any window could take it. The main window asks for it when it starts. */
  #pendingRoute: Route | undefined;

  constructor(windows: AppWindows) {
    this.#windows = windows;
  }

  openRoute(route: Route): void {
    const window = this.#windows.target();
    if (window?.state.loaded) {
      this.#show(window, route);
      return;
    }
    this.#pendingRoute = route;
    this.#windows.showMain();
    if (window) this.#openOnceLoaded(window, route);
  }

  sendCommand(command: MenuCommand): void {
    void this.#windows.target()?.send(IPC.command, command);
  }

  /** Keeps a route, or none, for the main window that is still to come. */
  setPendingRoute(route: Route | undefined): void {
    this.#pendingRoute = route;
  }

  takeInitialRoute(): Route | null {
    const route = this.#pendingRoute ?? null;
    this.#pendingRoute = undefined;
    return route;
  }

  /** Nobody may ask for the route: a second window never does, and a page asks only as it starts. */
  #openOnceLoaded(window: HostWindow, route: Route): void {
    const offs = [
      window.on("loaded", () => settle(() => this.#show(window, route))),
      window.on("closed", () => settle(() => this.openRoute(route))),
    ];
    const settle = (open: () => void) => {
      for (const off of offs) off();
      if (this.#pendingRoute !== route) return;
      this.#pendingRoute = undefined;
      open();
    };
  }

  #show(window: HostWindow, route: Route): void {
    void window.send(IPC.navigate, route);
    this.#windows.present(window);
  }
}
