import { execFileSync } from "node:child_process";
import path from "node:path";
import { NODE_FLAGS } from "@quillmere/desktop-host/node-flags.ts";
import { ensureBrowser } from "./browser.ts";
import { buildApp, isAppBuilt } from "./build.ts";
import { goOnAs } from "./go-on-as.mjs";

await ensureBrowser();
if (process.platform === "win32" && !isAppBuilt()) {
  // Here this process stays while the app runs, and npm could not replace a bundler that it has loaded.
  const build = path.join(import.meta.dirname, "build.ts");
  execFileSync(process.execPath, [build], { stdio: "inherit" });
}
await buildApp();
goOnAs(process.execPath, [
  ...NODE_FLAGS,
  path.join(import.meta.dirname, "../dist/main/main.js"),
  ...process.argv.slice(2),
]);
