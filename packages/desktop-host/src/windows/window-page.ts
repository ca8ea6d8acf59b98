import type { Target } from "../browser/targets.ts";
import type { Theme } from "../desktop/theme.ts";
import { log } from "../log.ts";
import { PAGE_WORLD, PageSession } from "../pages/page-session.ts";

export interface WindowPageEvents {
  /** A new document begins, before its first script. */
  onLoading(): void;
  onLoaded(): void;
  /** An address that another program follows. */
  onForeignLink(url: string): void;
}

/** A page that crashes as soon as it loads is not loaded anew faster than this. */
const CRASH_PAUSE_MS = 5000;
/** The browser answers for these itself; `Pages` stops them. */
const REQUESTED = /^(https?|file|about|blob|data):/;

/** The page that a window shows, from its first document to its end. */
export class WindowPage {
  readonly session: PageSession;
  readonly #events: WindowPageEvents;
  #lastCrashAt = Number.NEGATIVE_INFINITY;

  constructor(target: Target, events: WindowPageEvents) {
    this.session = new PageSession(target.info.targetId, target.devtools);
    this.#events = events;
    const { devtools, targetId } = this.session;
    devtools.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === targetId) this.#events.onLoading();
    });
    devtools.on("Page.loadEventFired", () => this.#events.onLoaded());
    devtools.on("Page.frameRequestedNavigation", ({ frameId, url }) => {
      if (frameId === targetId && !REQUESTED.test(url)) this.#events.onForeignLink(url);
    });
    devtools.on("Inspector.targetCrashed", () => this.#reload());
  }

  /** A page without a title of its own gets the window's. */
  nameIfNameless(title: string): void {
    this.session
      .call(PAGE_WORLD, "function (title) { document.title ||= title; }", title)
      .catch(() => {});
  }

  /** Until the page paints, its ground shows in place of white. */
  paintGround(color: string): void {
    const [r = 255, g = 255, b = 255] = Buffer.from(color.replace("#", ""), "hex");
    this.session.devtools
      .send("Emulation.setDefaultBackgroundColorOverride", { color: { r, g, b } })
      .catch(() => {});
  }

  /** Null: the system's theme. */
  emulateTheme(theme: Theme | null): void {
    const features = [{ name: "prefers-color-scheme", value: theme ?? "" }];
    this.session.devtools.send("Emulation.setEmulatedMedia", { features }).catch(() => {});
  }

  async picture() {
    const { data } = await this.session.devtools.send("Page.captureScreenshot", { format: "png" });
    const png = Buffer.from(data, "base64");
    // A PNG file begins with its size.
    return { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) };
  }

  /**
   * The browser keeps all that a page logs while the host listens to it, and for a long time what
   * a busy hour left in the page's memory.
   */
  tidy(): void {
    for (const command of ["Runtime.discardConsoleEntries", "HeapProfiler.collectGarbage"] as const)
      this.session.devtools.send(command).catch(() => {});
  }

  async close(): Promise<void> {
    await this.session.devtools.send("Page.close");
  }

  #reload(): void {
    const sinceLastMs = performance.now() - this.#lastCrashAt;
    this.#lastCrashAt = performance.now();
    log(`A page crashed and loads anew: ${this.session.url}`);
    const reload = () => this.session.devtools.send("Page.reload").catch(() => {});
    setTimeout(reload, sinceLastMs < CRASH_PAUSE_MS ? CRASH_PAUSE_MS : 0).unref();
  }
}
