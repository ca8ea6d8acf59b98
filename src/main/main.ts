import { at, thisDesktop } from "./desktop.ts";
import { startApp } from "./start-app.ts";

try {
  const desktop = thisDesktop(process);
  if (!desktop.host.system.facts.packaged) {
    process.env.QUILLMERE_CLI_PATH ??= at("packages/cli/bin/quillmere.mjs");
    process.env.QUILLMERE_DESKTOP_BACKGROUND ??= "0";
  }
  await startApp(desktop);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
