import { type DialogAnswer, ScriptedDialogs } from "./dialogs/scripted-dialogs.ts";
import { labelOf, registeredKeys } from "./frame/menu.ts";
import { keyPress } from "./frame/menu-keys.ts";
import { actOnWindow } from "./frame/standard-actions.ts";
import type { DesktopHost, MenuItem, Menus, Notifications, StandardAction, Tray } from "./host.ts";
import { FakeSystem } from "./test-system.ts";
import { FakeWindows } from "./test-windows.ts";

type Note = Parameters<Notifications["show"]>[0];
type TrayState = Parameters<Tray["update"]>[0];

/** The whole desktop host in memory, for tests: what the app shows is plain data, and a test is the person. */
export class FakeDesktopHost implements DesktopHost {
  readonly windows: FakeWindows;
  readonly system = new FakeSystem();
  readonly menu = new FakeMenus();
  readonly tray = new FakeTray();
  readonly notifications = new FakeNotifications();
  readonly dialogs: ScriptedDialogs;
  /** One line for each dialog that was opened, with its words. */
  readonly dialogLog: string[] = [];
  /** The standard actions that the person ran, oldest first. */
  readonly performed: StandardAction[] = [];

  constructor(options: { pages?: string } = {}) {
    this.windows = new FakeWindows(options.pages ?? "/app/renderer");
    this.dialogs = new ScriptedDialogs([], (line) => this.dialogLog.push(line));
  }

  async stop(): Promise<void> {}

  /** Chooses an item of the application menu: `click("File", "New Session")`. */
  click(...labels: string[]): void {
    this.#run(itemAt(this.menu.items, labels));
  }

  clickTray(...labels: string[]): void {
    this.#run(itemAt(this.tray.items, labels));
  }

  /** Presses a key such as "Shift+CmdOrCtrl+N". False: no menu item answers it, the page gets it. */
  press(key: string): boolean {
    const pressed = JSON.stringify(keyPress(key, this.system.facts.platform));
    const isPressed = (each: string) =>
      JSON.stringify(keyPress(each, this.system.facts.platform)) === pressed;
    const { platform } = this.system.facts;
    const item = allItems(this.menu.items).find((each) =>
      registeredKeys(each, platform).some(isPressed),
    );
    if (item) this.#run(item);
    return item !== undefined;
  }

  /** Answers the next dialog that opens. A promise keeps it open until it settles. */
  answerNext(answer: DialogAnswer | Promise<DialogAnswer>): void {
    this.dialogs.answerNext(answer);
  }

  #run(item: MenuItem): void {
    item.click?.();
    if (item.does) this.#perform(item.does);
  }

  #perform(action: StandardAction): void {
    this.performed.push(action);
    if (action === "quit") this.system.quit();
    const window = this.windows.focused();
    if (window) actOnWindow(window, action);
  }
}

class FakeMenus implements Menus {
  items: MenuItem[] = [];

  setApplicationMenu(menus: MenuItem[]): void {
    this.items = menus;
  }
}

class FakeTray implements Tray {
  images: Parameters<Tray["create"]>[0] | undefined;
  tooltip = "";
  title = "";
  items: MenuItem[] = [];

  create(images: Parameters<Tray["create"]>[0]): void {
    this.images = images;
  }

  update({ tooltip, title, items }: TrayState): void {
    this.tooltip = tooltip;
    this.title = title;
    this.items = items;
  }
}

class FakeNotifications implements Notifications {
  supported = true;
  /** The notes on screen: one with the tag of an earlier one took its place. */
  shown: Note[] = [];

  show(note: Note): void {
    this.shown = [...this.shown.filter(({ tag }) => tag === undefined || tag !== note.tag), note];
  }
}

function itemAt(menu: MenuItem[], [label, ...rest]: string[]): MenuItem {
  const visible = menu.filter((item) => !item.hidden);
  const item = visible.find((each) => labelOf(each) === label);
  if (!item) {
    throw new Error(`No item "${label}" among: ${visible.map(labelOf).filter(Boolean).join(", ")}`);
  }
  if (item.enabled === false) throw new Error(`The item "${label}" is disabled.`);
  return rest.length === 0 ? item : itemAt(item.items ?? [], rest);
}

function allItems(menu: MenuItem[]): MenuItem[] {
  return menu.flatMap((item) => [item, ...allItems(item.items ?? [])]);
}
