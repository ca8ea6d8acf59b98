/*
 * Starts the app and then answers the messages of the process that started it: each carries source
 * code, a number and the page to run it in, and the reply bears the same number.
 */
import { setTimeout as pause } from "node:timers/promises";
import { runInThisContext } from "node:vm";
import { mayExitAfterRequests } from "@quillmere/computer/programs/exit-after-requests.ts";
import { inPage } from "@quillmere/desktop-host/test-host.ts";
import { AppWindow } from "@quillmere/desktop-host/windows/app-window.ts";
import { thisDesktop } from "../desktop.ts";
import { startApp } from "../start-app.ts";
import type { PageCall } from "./test-app.ts";

// The real app. The test that started it may run code in it and in the pages of its windows.
mayExitAfterRequests(process.platform);
const desktop = thisDesktop(process);
const app = await startApp(desktop);
app?.windows.main?.on("first-frame", () => process.send?.("first frame"));
process.on("message", (call: PageCall) => void answer(call));

async function answer({ n, page, source }: PageCall): Promise<void> {
  if (page === "none") {
    // The source is a function's text, so it is wrapped in parentheses and called, here in the
    // main process.
    process.send?.({ n, value: runInThisContext(`(${source})()`) });
    return;
  }
  if (page === "preferences") app?.preferences.show();
  // Any page but "main" means the last window in the list, hence the preferences are shown first.
  const window = page === "main" ? app?.windows.main : desktop.host.windows.all().at(-1);
  try {
    if (!(window instanceof AppWindow)) throw new Error("No window is open.");
    // Code must not run in a page that is still loading, so this looks again every 10 ms.
    while (!window.state.loaded) await pause(10);
    process.send?.({ n, value: await inPage(window, source) });
  } catch (error) {
    process.send?.({ n, failure: String(error) });
  }
}
