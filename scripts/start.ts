import { spawn } from "node:child_process";
import path from "node:path";
import { ensureBrowser } from "./browser.ts";
import { buildPages } from "./pages.ts";

ensureBrowser();
await buildPages();

const app = spawn(
  process.execPath,
  [path.join(import.meta.dirname, "../src/main/main.ts"), ...process.argv.slice(2)],
  { stdio: "inherit" },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => app.kill(signal));
}
app.on("exit", (status) => process.exit(status ?? 1));
