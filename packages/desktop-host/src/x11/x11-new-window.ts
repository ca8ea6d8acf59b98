import { setTimeout as pause } from "node:timers/promises";
import type { XServer } from "./x11.ts";

export interface BrowserMark {
  pid: number;
  /** The browser's windows have this class: "Quillmere". */
  windowClass: string;
}

const LONGEST_WAIT_MS = 30_000;

/**
 * The browser's next new window, some 50 ms before it is mapped. A window names its process and
 * its class a few milliseconds after it is there; those of other programs are never touched.
 */
export async function nextBrowserWindow(
  server: XServer,
  mark: BrowserMark,
  signal: AbortSignal,
): Promise<number> {
  const found = Promise.withResolvers<number>();
  const over = AbortSignal.any([signal, AbortSignal.timeout(LONGEST_WAIT_MS)]);
  over.addEventListener("abort", () => found.reject(new Error("No new window has come.")));
  const off = server.onEvent(({ name, wid, overrideRedirect }) => {
    if (name !== "CreateNotify" || overrideRedirect) return;
    isBrowserWindow(server, wid, mark, over).then(
      (isOurs) => isOurs && found.resolve(wid),
      () => {}, // one of the many windows that live for a moment
    );
  });
  server.watchNewWindows(true);
  try {
    return await found.promise;
  } finally {
    server.watchNewWindows(false);
    off();
  }
}

async function isBrowserWindow(
  server: XServer,
  window: number,
  { pid, windowClass }: BrowserMark,
  over: AbortSignal,
): Promise<boolean> {
  while (!over.aborted) {
    const [[owner], classes] = await Promise.all([
      server.numbers(window, "_NET_WM_PID"),
      server.text(window, "WM_CLASS"),
    ]);
    if (owner && classes) return owner === pid && classes.split("\0")[1] === windowClass;
    await pause(1);
  }
  return false;
}
