import type { Protocol } from "devtools-protocol";
import type { Dialogs, HostWindow, MenuItem, StandardAction } from "../host.ts";
import type { PageSession } from "../pages/page-session.ts";
import type { Platform } from "./menu-keys.ts";
import { actOnWindow } from "./standard-actions.ts";

type KeyRequest = Protocol.Input.DispatchKeyEventRequest;

/** The window that an item was chosen in; none for the tray. */
export interface ChosenIn {
  page: PageSession;
  window: HostWindow;
}

interface ActionsOptions {
  name: string;
  version: string;
  platform: Platform;
  dialogs: Dialogs;
  quit(): void;
  /** Opens the browser's developer tools for a page. */
  inspect(targetId: string): void;
  /** Hides or shows the apps of a Mac. */
  changeApps(does: StandardAction): void;
}

/** Editing steps as the browser names them. */
const EDITING: Partial<Record<StandardAction, string>> = {
  undo: "undo",
  redo: "redo",
  cut: "cut",
  copy: "copy",
  paste: "paste",
  "paste-plain": "pasteAndMatchStyle",
  "select-all": "selectAll",
};

/** Does what menu items stand for, wherever they were drawn. */
export class MenuActions {
  readonly #options: ActionsOptions;

  constructor(options: ActionsOptions) {
    this.#options = options;
  }

  run(item: MenuItem, from?: ChosenIn): void {
    item.click?.();
    if (!item.does) return;
    if (item.does === "quit") this.#options.quit();
    else if (item.does === "about") void this.#showAbout(from?.window);
    else if (item.does.startsWith("mac-")) this.#options.changeApps(item.does);
    else if (item.does === "developer-tools") {
      if (from) this.#options.inspect(from.page.targetId);
    } else if (from) actIn(from, item.does, this.#options.platform);
  }

  async #showAbout(parent: HostWindow | undefined): Promise<void> {
    const { name, version, dialogs } = this.#options;
    await dialogs
      .ask({
        kind: "information",
        title: `About ${name}`,
        message: name,
        detail: `Version ${version}`,
        buttons: ["OK"],
        defaultButton: 0,
        closeButton: 0,
        parent,
      })
      .catch(() => {}); // it only tells the version
  }
}

function actIn({ page, window }: ChosenIn, action: StandardAction, platform: Platform): void {
  const command = EDITING[action];
  const hasKey = action === "undo" || action === "redo";
  if (command) edit(page, command, hasKey ? keyOf(action, platform) : {});
  else actOnWindow(window, action);
}

/**
 * The browser takes back only what it did itself: a page that keeps its own steps answers their keys.
 * Held keys are a sum: 2 for Ctrl, 4 for Command, 8 for Shift.
 */
function keyOf(action: "undo" | "redo", platform: Platform): Partial<KeyRequest> {
  const modifiers = (platform === "darwin" ? 4 : 2) + (action === "redo" ? 8 : 0);
  return { key: "z", code: "KeyZ", windowsVirtualKeyCode: "Z".charCodeAt(0), modifiers };
}

/** A real editing step: the page sees its usual events, and it can be undone. */
function edit(page: PageSession, command: string, key: Partial<KeyRequest>): void {
  const press: KeyRequest = { ...key, type: "rawKeyDown", commands: [command] };
  page.devtools.send("Input.dispatchKeyEvent", press).catch(() => {});
  page.devtools.send("Input.dispatchKeyEvent", { type: "keyUp" }).catch(() => {});
}
