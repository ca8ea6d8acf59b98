import { tmpdir } from "node:os";
import path from "node:path";
import type { BrowserContext, Page } from "playwright-core";
import { buildKit } from "./build.ts";
import { openWindow } from "./test-window.ts";

const FILES = path.join(import.meta.dirname, "../dist/kit");
const ORIGIN = "http://kit.test";

/**
 * The page with every part, in a real browser: layout, scrolling and focus exist only there. With one
 * part alone each frame costs half as much.
 */
export async function openKit(part?: string): Promise<{ browser: BrowserContext; page: Page }> {
  await buildKit();
  const { browser, page } = await openWindow({ ...process.env, HOME: tmpdir() });
  await page.route(`${ORIGIN}/**`, (route) =>
    route.fulfill({ path: path.join(FILES, new URL(route.request().url()).pathname) }),
  );
  await page.goto(`${ORIGIN}/kit.html${part ? `?part=${part}` : ""}`);
  await page.getByRole("main").waitFor();
  // Parts that get their height only once in sight would move a button away while it is pressed.
  await page.addStyleTag({ content: ":root { --off-screen: visible }" });
  await page.evaluate(stillEndlessMotion);
  return { browser, page };
}

/** Signs that turn without end would take half a processor from everything else. */
function stillEndlessMotion(): void {
  for (const animation of document.getAnimations()) {
    if (animation.effect?.getTiming().iterations === Infinity) animation.pause();
  }
}
