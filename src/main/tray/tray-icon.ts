import type { MenuItem, Tray } from "@quillmere/desktop-host/host.ts";
import type { Watching } from "../watchers/watching.ts";
import { trayIconImages } from "./tray-image.ts";
import { AUTH_UNKNOWN, type TrayAuth, trayAuthFromShell, trayLabel } from "./tray-lines.ts";

export interface TrayIconOptions {
  tray: Tray;
  watching: Pick<Watching, "isPaused" | "states">;
  runtimeItems: () => MenuItem[];
  openApp: () => void;
  newSession: () => void;
  signIn: () => void;
  togglePaused: () => void;
  openPreferences: () => void;
  quit: () => void;
}

/** The icon that stays when every window is closed: what the app does, and the way back in. */
export class TrayIcon {
  readonly #options: TrayIconOptions;
  #isThere = false;
  #auth: TrayAuth = AUTH_UNKNOWN;

  constructor(options: TrayIconOptions) {
    this.#options = options;
  }

  create(): void {
    this.#options.tray.create(trayIconImages(), true);
    this.#isThere = true;
    this.refresh();
  }

  follow(state: Parameters<typeof trayAuthFromShell>[0]): void {
    this.#auth = trayAuthFromShell(state);
    this.refresh();
  }

  refresh(): void {
    if (!this.#isThere) return;
    const { tray, watching } = this.#options;
    const { isPaused } = watching;
    const label = trayLabel(this.#auth.status, { isPaused, watchers: watching.states() });
    tray.update({
      tooltip: `Quillmere: ${label}`,
      title: "Quillmere",
      items: this.#items(label),
    });
  }

  #items(label: string): MenuItem[] {
    const { watching, runtimeItems, ...actions } = this.#options;
    const { status, line } = this.#auth;
    return [
      { label, enabled: false },
      { label: line, enabled: false },
      ...runtimeItems(),
      { kind: "separator" },
      { label: "Open Quillmere", click: actions.openApp },
      { label: "New Session", click: actions.newSession },
      ...(status === "verified" ? [] : [{ label: "Sign in...", click: actions.signIn }]),
      {
        label: watching.isPaused ? "Resume Watching" : "Pause Watching",
        click: actions.togglePaused,
      },
      { label: "Preferences...", click: actions.openPreferences },
      { kind: "separator" },
      { label: "Quit Quillmere", click: actions.quit },
    ];
  }
}
