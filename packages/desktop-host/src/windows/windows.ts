import type { Theme } from "../desktop/theme.ts";
import type { FramedWindow } from "../frame/framed-window.ts";
import type { HostWindow, Off, Rect, Sender, WindowOptions, Windows } from "../host.ts";
import { Listeners } from "../listeners.ts";
import { log } from "../log.ts";
import type { Bridge } from "../pages/bridge.ts";
import type { PageSession } from "../pages/page-session.ts";
import type { Pages } from "../pages/pages.ts";
import { AppWindow } from "./app-window.ts";
import { firstPlace, placeOver } from "./first-place.ts";
import type { WindowSystem } from "./window-system.ts";

export interface DesktopWindowsOptions {
  pages: Pages;
  bridge: Bridge;
  /** Draws buttons, menus and edges into each new page of a window before it begins. */
  drawFrame(page: PageSession, framed: FramedWindow): void;
  /** A window is made or shown, so that a browser must run. */
  onNeed(): void;
  /** Sets the mark on the app's button of the taskbar, which all windows share or have alike. */
  setOverlay: HostWindow["setOverlay"];
}

/** What a new window begins with. */
interface FirstPage {
  url: string;
  draw: DesktopWindowsOptions["drawFrame"];
  /** The window that a dialog belongs to. */
  parent?: HostWindow | null;
}

export interface DialogOptions {
  title: string;
  width: number;
  height: number;
  background: string;
  parent: HostWindow | null;
  /** Gets the page, an empty document, before it begins. */
  prepare(page: PageSession): void;
}

const SMALLEST = { width: 100, height: 100 };
const TIDY_EVERY_MS = 3_600_000;

/** All windows of the app, and the messages of their pages. */
export class DesktopWindows implements Windows {
  readonly #options: DesktopWindowsOptions;
  readonly #focusListeners = new Listeners<[HostWindow]>();
  readonly #open = new Set<AppWindow>();
  readonly #dialogs = new Set<AppWindow>();
  #system = Promise.withResolvers<WindowSystem>();
  /** The system makes one window after another. */
  #opening = Promise.resolve();
  #workAreas: Rect[] = [];
  #focused: AppWindow | null = null;
  #theme: Theme | null = null;
  #made = 0;

  constructor(options: DesktopWindowsOptions) {
    this.#options = options;
    setInterval(() => {
      for (const window of this.#open) window.page?.tidy();
    }, TIDY_EVERY_MS).unref();
  }

  create(options: WindowOptions): AppWindow {
    const { pages, drawFrame } = this.#options;
    const url = pages.addressOf(options.page, options.query);
    return this.#make(this.#open, options, { url, draw: drawFrame });
  }

  /** A small window outside `all()`, hidden until it is shown. */
  openDialog({ parent, prepare, ...options }: DialogOptions) {
    const empty = this.#options.pages.serveMade({
      mediaType: "text/html; charset=utf-8",
      body: Buffer.from("<!doctype html>"),
    });
    const url = this.#options.pages.origin + empty.pathname;
    const placeOf = (size: { width: number; height: number }) =>
      parent
        ? placeOver(parent.bounds(), size, this.#workAreas)
        : firstPlace(size, this.#workAreas);
    const window = this.#make(
      this.#dialogs,
      { page: "", ...options, ...placeOf(options) },
      { url, draw: prepare, parent },
    );
    window.on("closed", empty.remove);
    return {
      window,
      resize: (width: number, height: number) => window.place(placeOf({ width, height })),
    };
  }

  all(): HostWindow[] {
    return [...this.#open];
  }

  focused(): HostWindow | null {
    return this.#focused;
  }

  workAreas(): Rect[] {
    return this.#workAreas.map((area) => ({ ...area }));
  }

  setWorkAreas(areas: Rect[]): void {
    this.#workAreas = areas;
  }

  /** For the desktop's portal, which shows its dialogs over the window. */
  systemName(window: HostWindow): string {
    return this.#openWindowOf(window)?.systemName ?? "";
  }

  onFocus(listener: (window: HostWindow) => void): Off {
    return this.#focusListeners.add(listener);
  }

  answer(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown): void {
    this.#options.bridge.answer(channel, handler);
  }

  receive(channel: string, handler: (from: Sender, ...args: unknown[]) => void): void {
    this.#options.bridge.receive(channel, handler);
  }

  /** A new browser runs: windows that were open in the last one are opened again. */
  runIn(system: WindowSystem): void {
    this.#system.resolve(system);
  }

  /** The browser has ended; its windows wait for the next one. */
  pause(): void {
    this.#system = Promise.withResolvers();
    this.#moveFocus(null);
    for (const window of [...this.#open, ...this.#dialogs]) this.#queue(window);
  }

  /** Null: the system's theme. */
  forceTheme(theme: Theme | null): void {
    this.#theme = theme;
    for (const window of [...this.#open, ...this.#dialogs]) window.forceTheme(theme);
  }

  /** A page tried to leave the app. */
  followLink(frameId: string, url: string): void {
    for (const window of this.#open) {
      if (window.page?.session.targetId === frameId) window.followLink(url, "navigation");
    }
  }

  #make(
    group: Set<AppWindow>,
    options: WindowOptions,
    { url, draw, parent }: FirstPage,
  ): AppWindow {
    this.#made += 1;
    const isDialog = group === this.#dialogs;
    const window: AppWindow = new AppWindow({
      id: this.#made,
      options,
      request: {
        url,
        bounds: firstPlace(options, this.#workAreas),
        minWidth: options.minWidth ?? SMALLEST.width,
        minHeight: options.minHeight ?? SMALLEST.height,
        background: options.background,
        drawsFrame: options.titleRow !== undefined,
        ...(isDialog ? { dialog: { parent: this.#openWindowOf(parent) } } : {}),
      },
      bridge: this.#options.bridge,
      theme: this.#theme,
      draw,
      onFocus: (isFocused) => {
        if (isFocused) this.#moveFocus(window);
        else if (this.#focused === window) this.#moveFocus(null);
      },
      onShow: this.#options.onNeed,
      setOverlay: this.#options.setOverlay,
      onClosed: () => {
        group.delete(window);
        if (this.#focused === window) this.#moveFocus(null);
      },
    });
    group.add(window);
    this.#options.onNeed();
    this.#queue(window);
    return window;
  }

  #queue(window: AppWindow): void {
    this.#opening = this.#opening.then(async () => {
      const system = await this.#system.promise;
      try {
        await window.openIn(system);
      } catch (error) {
        log(`A window could not be opened: ${error}`);
        // After a crash of the browser it is already in the queue again.
        if (system === (await this.#system.promise)) window.end();
      }
    });
  }

  #moveFocus(window: AppWindow | null): void {
    const before = this.#focused;
    if (before === window) return;
    this.#focused = window;
    before?.tell("blur");
    window?.tell("focus");
    if (window && this.#open.has(window)) this.#focusListeners.tell(window);
  }

  #openWindowOf(window: HostWindow | null | undefined) {
    return [...this.#open, ...this.#dialogs].find((each) => each === window)?.openWindow;
  }
}
