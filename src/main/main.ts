import { mayExitAfterRequests } from "@quillmere/computer/programs/exit-after-requests.ts";
import { startNothingFromWorkingFolder } from "@quillmere/computer/programs/working-folder.ts";
import { at, thisDesktop } from "./desktop.ts";
import { startApp } from "./start-app.ts";

// The start in its order: `start-app.ts` starts the browser and loads the rest meanwhile, `app.ts`
// puts the parts of the app together, and `run-app.ts` sets them going.

// Whoever read the log may have gone. To report that would fail in the same way, without end.
for (const output of [process.stdout, process.stderr]) output.on("error", () => {});

startNothingFromWorkingFolder(process);
mayExitAfterRequests(process.platform);

try {
  const desktop = thisDesktop(process);
  if (!desktop.host.system.facts.packaged) {
    process.env.QUILLMERE_CLI_PATH ??= at("dist/tool/bin/quillmere.js");
    process.env.QUILLMERE_DESKTOP_BACKGROUND ??= "0";
  }
  await startApp(desktop);
  // People keep the app open all day: a fault in one part must not end all others.
  process.on("uncaughtException", (error) => console.error("[app]", error));
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
