import { spawn } from "node:child_process";
import path from "node:path";
import { ensureBrowser } from "./browser.ts";
import { buildApp } from "./build.ts";

await ensureBrowser();
await buildApp();

const root = path.resolve(import.meta.dirname, "..");
const app = spawn(
  process.execPath,
  ["--enable-source-maps", path.join(root, "dist/main/main.js"), ...process.argv.slice(2)],
  // Without the cache Node compiles the app, and the sources of the programs that it starts, anew.
  {
    stdio: "inherit",
    env: { NODE_COMPILE_CACHE: path.join(root, "node_modules/.cache/compile"), ...process.env },
  },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => app.kill(signal));
}
app.on("exit", (status) => process.exit(status ?? 1));
