import path from "node:path";
import { ensureBrowser } from "./browser.ts";
import { buildApp } from "./build.ts";
import { goOnAs } from "./go-on-as.mjs";

await ensureBrowser();
await buildApp();
goOnAs(process.execPath, [
  "--enable-source-maps",
  "--disable-sigusr1", // it would open Node's debugger to every program on this computer
  path.join(import.meta.dirname, "../dist/main/main.js"),
  ...process.argv.slice(2),
]);
