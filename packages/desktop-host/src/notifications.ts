import type { BusSource } from "./bus.ts";
import type { Notifications, Off } from "./host.ts";

type Note = Parameters<Notifications["show"]>[0];

interface NotificationsOptions {
  bus: BusSource;
  platform: NodeJS.Platform;
  /** The app's icon as a data address: a notification must have one. */
  icon: string;
  log(line: string): void;
}

/** Inside the browser, which shows notes on every system. */
interface Shower {
  call(source: string, ...values: unknown[]): Promise<unknown>;
  on(event: "notification-click", listener: (id: string) => void): Off;
}

/** Notes that nobody clicked are forgotten from this number on. */
const MOST_CLICKS = 100;

const SHOW = `(id, note) => chrome.notifications.create(id, note)`;
const CLEAR = `(id) => chrome.notifications.clear(id)`;

export class DesktopNotifications implements Notifications {
  readonly #options: NotificationsOptions;
  readonly #clicks = new Map<string, () => void>();
  #shower: Shower | undefined;
  #isSupported = false;
  #count = 0;

  constructor(options: NotificationsOptions) {
    this.#options = options;
  }

  get supported(): boolean {
    return this.#isSupported;
  }

  /** For each browser that has started. Finds out whether anything here can show a note. */
  async start(shower: Shower): Promise<void> {
    this.#shower = shower;
    shower.on("notification-click", (id) => this.#take(id));
    const { platform, bus } = this.#options;
    const service = "org.freedesktop.Notifications";
    this.#isSupported = platform !== "linux" || ((await (await bus())?.offers(service)) ?? false);
  }

  show({ title, body, tag, silent = false, click }: Note): void {
    this.#count += 1;
    const id = tag === undefined ? `note-${this.#count}` : `tag-${tag}`;
    this.#clicks.delete(id);
    if (click) this.#clicks.set(id, click);
    const [oldest] = this.#clicks.keys();
    if (oldest && this.#clicks.size > MOST_CLICKS) this.#clicks.delete(oldest);
    const note = { type: "basic", iconUrl: this.#options.icon, title, message: body, silent };
    this.#call(SHOW, id, note);
  }

  #take(id: string): void {
    const click = this.#clicks.get(id);
    this.#clicks.delete(id);
    this.#call(CLEAR, id);
    click?.();
  }

  #call(source: string, ...values: unknown[]): void {
    this.#shower?.call(source, ...values).catch((error) => {
      this.#options.log(`A note was not shown: ${error.message}`);
    });
  }
}
