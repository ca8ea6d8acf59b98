import type { XEvent } from "x11";
import type { Browser } from "./browser.ts";
import { makeWindow, zoomWindow } from "./browser-windows.ts";
import type { Companion } from "./companion.ts";
import type { Targets } from "./targets.ts";
import type { OpenWindow, WindowEvents, WindowRequest, WindowSystem } from "./window-system.ts";
import type { XServer } from "./x11.ts";
import { X11Window } from "./x11-window.ts";

export interface X11WindowsOptions {
  companion: Companion;
  targets: Targets;
  server: XServer;
  browser: Browser;
  /** The browser's windows have this class: "Quillmere". */
  windowClass: string;
  /** Pixels for each of the browser's units. */
  scale: number;
  /** False: the window manager's frame stays around every window. */
  drawsFrame: boolean;
}

/** A new window names its process and its class within some milliseconds. */
const NAMED_WITHIN_MS = 2000;
const LONGEST_OPENING_MS = 10_000;

/** Windows that nobody sees before they are shown, without the system's frame. */
export class X11Windows implements WindowSystem {
  readonly drawsFrame: boolean;
  readonly paintsUnseen = true;
  readonly #options: X11WindowsOptions;
  readonly #windows = new Map<number, X11Window>();

  constructor(options: X11WindowsOptions) {
    this.#options = options;
    this.drawsFrame = options.drawsFrame;
    const off = options.server.onEvent((event) => {
      // `ConfigureNotify` names the window that changed beside the one that listens.
      this.#windows.get(event.wid1 ?? event.wid)?.hear(event);
    });
    void options.browser.ended.then(off);
  }

  async open(request: WindowRequest, events: WindowEvents): Promise<OpenWindow> {
    const { companion, targets, server, scale } = this.#options;
    const next = this.#nextWindow();
    try {
      const { width, height } = request.bounds;
      const [{ id, target }, window] = await Promise.all([
        makeWindow(companion, targets, request.url, { width, height }, events),
        next.then((wid) => {
          const hasFrame = !(this.drawsFrame && request.drawsFrame);
          const zoom = (factor: number) => zoomWindow(companion, id, factor);
          const taken = new X11Window({ server, id: wid, request, events, hasFrame, scale, zoom });
          this.#windows.set(wid, taken);
          return taken;
        }),
      ]);
      void target.gone.then(() => this.#windows.delete(window.id));
      return window;
    } finally {
      server.watchNewWindows(false);
    }
  }

  /** The browser's next window, before it is mapped. */
  #nextWindow(): Promise<number> {
    const { server } = this.#options;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        off();
        reject(new Error("The X server shows no new window."));
      }, LONGEST_OPENING_MS);
      const off = server.onEvent((event) => {
        this.#isBrowserWindow(event).then((isOurs) => {
          if (!isOurs) return;
          clearTimeout(timer);
          off();
          resolve(event.wid);
        }, reject);
      });
      server.watchNewWindows(true);
    });
  }

  /** Never touch any other program's window. */
  async #isBrowserWindow({ name, wid, overrideRedirect }: XEvent): Promise<boolean> {
    if (name !== "CreateNotify" || overrideRedirect) return false;
    const { server, browser, windowClass } = this.#options;
    const giveUpAt = performance.now() + NAMED_WITHIN_MS;
    try {
      while (performance.now() < giveUpAt) {
        const [[pid], classes] = await Promise.all([
          server.numbers(wid, "_NET_WM_PID"),
          server.text(wid, "WM_CLASS"),
        ]);
        if (pid && classes) return pid === browser.pid && classes.split("\0")[1] === windowClass;
        await new Promise((resolve) => setTimeout(resolve, 1));
      }
    } catch {
      // It was one of the many windows that live for a moment.
    }
    return false;
  }
}
