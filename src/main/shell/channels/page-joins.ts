import type { HostWindow } from "@quillmere/desktop-host/host.ts";
import type { TeammateJoin } from "@quillmere/schema/bridge/teammates.ts";

interface Page {
  isGone: boolean;
  handles: Set<string>;
}

/** Leaves the teammates' sessions that a page has joined when the page goes, however it goes. */
export class PageJoins {
  readonly #leave: (handle: string) => void;
  readonly #pages = new Map<HostWindow, Page>();

  constructor(leave: (handle: string) => void) {
    this.#leave = leave;
  }

  async add(
    window: HostWindow | null,
    join: TeammateJoin | Promise<TeammateJoin>,
  ): Promise<TeammateJoin> {
    const page = window && (this.#pages.get(window) ?? this.#watch(window));
    const joined = await join;
    if (!page || page.isGone) this.#leave(joined.handle);
    else page.handles.add(joined.handle);
    return joined;
  }

  /** The page has left by itself. */
  forget(window: HostWindow | null, handle: unknown): void {
    if (window && typeof handle === "string") this.#pages.get(window)?.handles.delete(handle);
  }

  #watch(window: HostWindow): Page {
    const page: Page = { isGone: window.state.destroyed, handles: new Set() };
    this.#pages.set(window, page);
    const end = () => {
      for (const off of offs) off();
      this.#pages.delete(window);
      page.isGone = true;
      for (const handle of page.handles) this.#leave(handle);
    };
    const offs = [window.on("loading", end), window.on("closed", end)];
    return page;
  }
}
