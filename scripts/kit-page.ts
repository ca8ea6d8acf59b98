import path from "node:path";
import { findBrowser } from "@quillmere/desktop-host/find-browser.ts";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";

const ROOT = path.resolve(import.meta.dirname, "../src/renderer");
const ORIGIN = "http://kit.test";

/** The page with every part, in a real browser: layout, scrolling and focus exist only there. */
export async function openKit(): Promise<{ browser: Browser; page: Page }> {
  const files = await builtFiles();
  const executablePath = findBrowser(process.env, process.platform);
  const browser = await chromium.launch({ executablePath, args: ["--no-sandbox"] });
  const page = await browser.newPage({ viewport: { width: 1280, height: 900 } });
  await page.route(`${ORIGIN}/**`, (route) => {
    const name = new URL(route.request().url()).pathname.slice(1);
    const body = files.get(name);
    const contentType = TYPES[path.extname(name)];
    return body === undefined
      ? route.abort()
      : route.fulfill({ body: Buffer.from(body), contentType });
  });
  await page.goto(`${ORIGIN}/kit.html`);
  await page.getByRole("main").waitFor();
  return { browser, page };
}

const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".woff2": "font/woff2",
};

async function builtFiles(): Promise<Map<string, string | Uint8Array>> {
  const built = await build({
    configFile: path.resolve(ROOT, "../../vite.config.ts"),
    logLevel: "warn",
    build: { write: false, rolldownOptions: { input: [path.join(ROOT, "kit.html")] } },
  });
  const outputs = [built].flat().flatMap((one) => ("output" in one ? one.output : []));
  return new Map(
    outputs.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source]),
  );
}
