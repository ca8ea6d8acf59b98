import path from "node:path";
import { NODE_FLAGS } from "@quillmere/desktop-host/node-flags.ts";
import { ensureBrowser } from "./browser.ts";
import { buildApp } from "./build.ts";
import { goOnAs } from "./go-on-as.mjs";

await ensureBrowser();
await buildApp();
goOnAs(process.execPath, [
  ...NODE_FLAGS,
  path.join(import.meta.dirname, "../dist/main/main.js"),
  ...process.argv.slice(2),
]);
