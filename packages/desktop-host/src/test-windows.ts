import type {
  HostWindow,
  MenuItem,
  Off,
  Rect,
  RightClick,
  Sender,
  WindowOptions,
  Windows,
} from "./host.ts";
import { Listeners } from "./listeners.ts";
import { newWindowState, WindowListeners } from "./windows/window-listeners.ts";

type Handler = (from: Sender, ...args: unknown[]) => unknown;

export class FakeWindows implements Windows {
  areas: Rect[] = [{ x: 0, y: 0, width: 1920, height: 1080 }];

  readonly #pages: string;
  readonly #answers = new Map<string, Handler>();
  readonly #receivers = new Map<string, Handler>();
  readonly #focusListeners = new Listeners<[HostWindow]>();
  #open: FakeWindow[] = [];
  #focused: FakeWindow | null = null;
  #made = 0;

  constructor(pages: string) {
    this.#pages = pages;
  }

  create(options: WindowOptions): FakeWindow {
    this.#made += 1;
    const window = new FakeWindow(this.#made, options, this.#addressOf(options), this);
    this.#open.push(window);
    return window;
  }

  all(): FakeWindow[] {
    return [...this.#open];
  }

  focused(): FakeWindow | null {
    return this.#focused;
  }

  workAreas(): Rect[] {
    return this.areas;
  }

  onFocus(listener: (window: HostWindow) => void): Off {
    return this.#focusListeners.add(listener);
  }

  answer(channel: string, handler: Handler): void {
    if (this.#answers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.#answers.set(channel, handler);
  }

  receive(channel: string, handler: (from: Sender, ...args: unknown[]) => void): void {
    if (this.#receivers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.#receivers.set(channel, handler);
  }

  /** What a page gets that asks on a channel: a copy of the answer, or the error as pages see it. */
  async request(from: Sender, channel: string, ...args: unknown[]): Promise<unknown> {
    try {
      const handler = this.#answers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return structuredClone(await handler(from, ...structuredClone(args)));
    } catch (cause) {
      throw new Error(`Error invoking remote method '${channel}': ${cause}`, { cause });
    }
  }

  /** A page's message that expects no answer. */
  post(from: Sender, channel: string, ...args: unknown[]): void {
    this.#receivers.get(channel)?.(from, ...structuredClone(args));
  }

  moveFocus(window: FakeWindow | null): void {
    if (this.#focused === window) return;
    const before = this.#focused;
    this.#focused = window;
    before?.tell("blur");
    if (!window) return;
    window.tell("focus");
    this.#focusListeners.tell(window);
  }

  forget(window: FakeWindow): void {
    this.#open = this.#open.filter((each) => each !== window);
  }

  #addressOf({ page, query }: WindowOptions): string {
    const search = query ? `?${new URLSearchParams(query)}` : "";
    return `file://${this.#pages}/${page}${search}`;
  }
}

export class FakeWindow extends WindowListeners implements HostWindow {
  readonly id: number;
  readonly options: WindowOptions;
  readonly url: string;
  readonly state = newWindowState();
  /** Every push to the page, oldest first. */
  readonly sent: { channel: string; args: unknown[] }[] = [];
  background: string;
  zoomSteps = 0;
  overlay: { picture: Uint8Array | null; description: string } | undefined;

  readonly #windows: FakeWindows;
  #normal: Rect;

  constructor(id: number, options: WindowOptions, url: string, windows: FakeWindows) {
    super();
    this.id = id;
    this.options = options;
    this.url = url;
    this.background = options.background;
    this.#windows = windows;
    this.#normal = placed(options, windows.areas[0]);
  }

  bounds(): Rect {
    const covers = this.state.maximized || this.state.fullScreen;
    return { ...((covers && this.#windows.areas[0]) || this.#normal) };
  }

  normalBounds(): Rect {
    return { ...this.#normal };
  }

  show(how: "focus" | "inactive" = "focus"): void {
    this.state.visible = true;
    if (how === "focus") this.#windows.moveFocus(this);
  }

  hide(): void {
    this.state.visible = false;
    this.#loseFocus();
  }

  focus(): void {
    if (this.state.visible) this.#windows.moveFocus(this);
  }

  restore(): void {
    this.state.minimized = false;
  }

  minimize(): void {
    this.state.minimized = true;
    this.#loseFocus();
  }

  maximize(on = true): void {
    if (this.state.maximized === on) return;
    this.state.maximized = on;
    this.tell("resize");
  }

  setFullScreen(on: boolean): void {
    if (this.state.fullScreen === on) return;
    this.state.fullScreen = on;
    this.tell("full-screen");
  }

  setBackground(color: string): void {
    this.background = color;
  }

  zoom(step: "in" | "out" | "reset"): void {
    this.zoomSteps = step === "reset" ? 0 : this.zoomSteps + (step === "in" ? 1 : -1);
  }

  setOverlay(picture: Uint8Array | null, description: string): void {
    this.overlay = { picture, description };
  }

  close(): void {
    if (this.state.destroyed) return;
    this.tell("close");
    this.#loseFocus();
    this.state.destroyed = true;
    this.state.visible = false;
    this.#windows.forget(this);
    this.tell("closed");
  }

  async send(channel: string, ...args: unknown[]): Promise<void> {
    if (!this.state.destroyed) this.sent.push({ channel, args: structuredClone(args) });
  }

  async picture() {
    const { width, height } = this.bounds();
    return { png: new Uint8Array([137, 80, 78, 71]), width, height };
  }

  /** The page starts, shows its first frame and has loaded. */
  load(): void {
    this.state.loaded = false;
    this.tell("loading");
    this.tell("first-frame");
    this.state.loaded = true;
    this.tell("loaded");
  }

  /** The person drags the window or its edge. */
  place(bounds: Partial<Rect>): void {
    const before = this.#normal;
    this.#normal = { ...before, ...bounds };
    if (this.#normal.x !== before.x || this.#normal.y !== before.y) this.tell("move");
    if (this.#normal.width !== before.width || this.#normal.height !== before.height) {
      this.tell("resize");
    }
  }

  /** The page asks, from its own address. */
  request(channel: string, ...args: unknown[]): Promise<unknown> {
    return this.#windows.request({ window: this, url: this.url }, channel, ...args);
  }

  /** A frame at another address asks. */
  requestAs(url: string, channel: string, ...args: unknown[]): Promise<unknown> {
    return this.#windows.request({ window: this, url }, channel, ...args);
  }

  post(channel: string, ...args: unknown[]): void {
    this.#windows.post({ window: this, url: this.url }, channel, ...args);
  }

  /** The menu that a right-click on plain text brings, or on the spot given. */
  rightClick(spot: Partial<RightClick> = {}): MenuItem[] {
    const plain: RightClick = {
      editable: false,
      selection: "",
      misspelled: null,
      suggestions: [],
      can: { cut: false, copy: false, paste: false, selectAll: false },
      replaceWord: () => {},
    };
    return this.menuAt({ ...plain, ...spot });
  }

  #loseFocus(): void {
    if (this.#windows.focused() === this) this.#windows.moveFocus(null);
  }
}

function placed({ x, y, width, height }: WindowOptions, area: Rect | undefined): Rect {
  const centred = {
    x: (area?.x ?? 0) + Math.round(((area?.width ?? width) - width) / 2),
    y: (area?.y ?? 0) + Math.round(((area?.height ?? height) - height) / 2),
  };
  return { x: x ?? centred.x, y: y ?? centred.y, width, height };
}
