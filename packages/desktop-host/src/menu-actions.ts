import type { Protocol } from "devtools-protocol";
import type { Dialogs, HostWindow, MenuItem, StandardAction } from "./host.ts";
import type { PageSession } from "./page-session.ts";
import { actOnWindow } from "./standard-actions.ts";

/** The window that an item was chosen in; none for the tray. */
export interface ChosenIn {
  page: PageSession;
  window: HostWindow;
}

interface ActionsOptions {
  name: string;
  version: string;
  dialogs: Dialogs;
  quit(): void;
  /** Opens the browser's developer tools for a page. */
  inspect(targetId: string): void;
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
    else if (item.does === "developer-tools") {
      if (from) this.#options.inspect(from.page.targetId);
    } else if (from) actIn(from, item.does);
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

function actIn({ page, window }: ChosenIn, action: StandardAction): void {
  const command = EDITING[action];
  if (command) edit(page, command);
  else actOnWindow(window, action);
}

/** A real editing step: the page sees its usual events, and it can be undone. */
function edit(page: PageSession, command: string): void {
  const press: Protocol.Input.DispatchKeyEventRequest = { type: "rawKeyDown", commands: [command] };
  page.devtools.send("Input.dispatchKeyEvent", press).catch(() => {});
  page.devtools.send("Input.dispatchKeyEvent", { type: "keyUp" }).catch(() => {});
}
