import { findBrowser } from "@quillmere/desktop-host/find-browser.ts";
import { canInstallPackages, installPackages } from "./debian.ts";

/** Ends the process with one sentence when there is no browser and none can be installed. */
export function ensureBrowser(): void {
  if (findBrowser(process.env, process.platform)) return;
  if (canInstallPackages() && installPackages(["chromium"])) return;
  console.error(
    "Quillmere needs a Chromium-family browser to show its windows: install Chromium, or name one in QUILLMERE_BROWSER.",
  );
  process.exit(1);
}
