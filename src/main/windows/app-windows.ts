/*
 * Opens the app's windows on the desktop host and keeps track of those that are open. Both kinds
 * pass through one private method that creates the window and wires its events; the main window
 * adds a restored and remembered place, the others an optional route in their query. A window
 * drops out of the records when it closes, so sending, theme changes and the choice of a target
 * reach open windows only. Showing is left to the first frame, under the rules of the launch mode.
 */
import type { DesktopHost, HostWindow } from "@quillmere/desktop-host/host.ts";
import type { Route } from "@quillmere/schema/places.ts";
import type { SavedBounds } from "../../shared/app-config.ts";
import { IPC } from "../../shared/channels.ts";
import { DEEP_LINK_SCHEME, deepLinkFor } from "../../shared/deep-links.ts";
import type { LaunchMode } from "../launch.ts";
import { openOutside } from "../links/open-outside.ts";
import type { ConfigFile } from "../shell/config-file.ts";
import { editContextMenu } from "./edit-menu.ts";
import { groundColor } from "./ground.ts";
import { keepPlace } from "./main-window-place.ts";
import { present } from "./present.ts";
import { restoredBounds, WINDOW_MIN } from "./window-bounds.ts";

export interface AppWindowsOptions {
  host: Pick<DesktopHost, "windows" | "system">;
  mode: LaunchMode;
  config: ConfigFile;
  onDeepLink: (url: string) => void;
  onFocus: () => void;
}

/**
 * For a window without a saved place; the capture size below replaces it in a capture run.
 */
const SIZE = { width: 1280, height: 820 };
const CAPTURE_SIZE = { width: 1280, height: 800 };
const TITLE_ROW_HEIGHT = 40;

/**
 * The windows that show the app: a main one, which remembers its place, and any others beside it.
 * Each loads the same page.
 */
export class AppWindows {
  readonly #options: AppWindowsOptions;
  readonly #secondary = new Set<HostWindow>();
  #main: HostWindow | undefined;

  constructor(options: AppWindowsOptions) {
    this.#options = options;
    const { system } = options.host;
    system.onThemeChange(() => {
      // Asks for the list at the time of the change, so windows opened later are covered by this
      // one listener.
      for (const window of this.all()) window.setBackground(groundColor(system.dark).background);
    });
  }

  /** The main window first. */
  all(): HostWindow[] {
    return [...(this.#main ? [this.#main] : []), ...this.#secondary];
  }

  get main(): HostWindow | undefined {
    return this.#main;
  }

  sendToAll(channel: string, value: unknown): void {
    for (const window of this.all()) void window.send(channel, value);
  }

  /** The window that a command or a route is for. */
  target(): HostWindow | undefined {
    // The host may report no focused window, or one that is not in this list; both fall back to
    // the main window, which may be missing too.
    const focused = this.#options.host.windows.focused();
    return this.all().find((window) => window === focused) ?? this.#main;
  }

  present(window: HostWindow): void {
    // Calls the imported function, not this method again.
    present(window, this.#options.mode);
  }

  showMain(): void {
    // A window opened here is not presented at once; its first frame does that.
    if (this.#main) this.present(this.#main);
    else this.#openMain();
  }

  /** Opens a window beside the main one, at a route or at its own first screen. */
  openSecondary(route?: Route): void {
    // Without a route the key is left out altogether.
    const query = { window: "secondary", ...(route && { route: deepLinkFor(route) }) };
    const window = this.#open({ ...SIZE, query });
    this.#secondary.add(window);
    window.on("closed", () => this.#secondary.delete(window));
  }

  #openMain(): void {
    const { host, mode, config } = this.#options;
    const isCapture = mode.capturePath !== null;
    const saved = isCapture
      ? undefined
      : restoredBounds(config.current.window, host.windows.workAreas());
    // Split off because `maximized` is a state to apply afterwards and not part of the bounds for
    // creation.
    const { maximized, ...bounds }: Partial<SavedBounds> = saved ?? {};
    // The saved bounds come last and win: a saved 900x700 replaces 1280x820.
    const window = this.#open({ ...(isCapture ? CAPTURE_SIZE : SIZE), ...bounds });
    this.#main = window;
    if (maximized) window.maximize();
    // Starts after the maximizing, so that call is not itself taken for a move to save.
    if (!isCapture) keepPlace(window, config);
    window.on("closed", () => {
      // Lets the next `showMain` open a new window instead of presenting a closed one.
      this.#main = undefined;
    });
  }

  #open(options: {
    width: number;
    height: number;
    x?: number;
    y?: number;
    query?: Record<string, string>;
  }): HostWindow {
    const { host, onFocus } = this.#options;
    const { background, symbols } = groundColor(host.system.dark);
    const window = host.windows.create({
      page: "index.html",
      title: "Quillmere",
      ...options,
      minWidth: WINDOW_MIN.width,
      minHeight: WINDOW_MIN.height,
      background,
      titleRow: { height: TITLE_ROW_HEIGHT, background, symbols },
      startArguments: [
        `--quillmere-version=${host.system.facts.version}`,
        "--quillmere-vibrancy=0",
        `--quillmere-dictation=${host.system.startDictation ? 1 : 0}`,
      ],
    });
    // Waiting for the first frame keeps an unpainted page from being shown.
    window.on("first-frame", () => this.present(window));
    window.on("full-screen", () => void window.send(IPC.windowFullScreen, window.state.fullScreen));
    window.on("focus", onFocus);
    window.onLink((url, kind) => this.#followLink(url, kind));
    window.onRightClick(editContextMenu);
    return window;
  }

  /** The page never leaves the app; a web address opens in the browser instead. */
  #followLink(url: string, kind: "new-window" | "navigation"): void {
    const { host, onDeepLink } = this.#options;
    // A web address goes outside for both kinds of link. The app's own scheme is followed only as
    // a navigation, and other addresses are dropped without a word.
    if (/^https?:/i.test(url)) openOutside(host.system, url);
    else if (kind === "navigation" && url.startsWith(`${DEEP_LINK_SCHEME}:`)) onDeepLink(url);
  }
}
