import { findBrowser } from "@quillmere/desktop-host/find-browser.ts";
import { type BrowserContext, chromium, type Page } from "playwright-core";

/** A page in a real browser. */
export async function openWindow(
  env: NodeJS.ProcessEnv,
): Promise<{ browser: BrowserContext; page: Page }> {
  const browser = await chromium.launchPersistentContext("", {
    executablePath: findBrowser(env, process.platform),
    // An app's window: beside one with an address field the browser would run two more pages.
    args: ["--no-sandbox", "--app=data:,"],
    env,
    viewport: { width: 1280, height: 900 },
  });
  const [page = await browser.newPage()] = browser.pages();
  return { browser, page };
}
