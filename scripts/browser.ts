import {
  chosenBrowser,
  findBrowser,
  missingBrowser,
} from "@quillmere/desktop-host/find-browser.ts";
import { canInstallPackages, installPackages } from "./debian.ts";

/** Ends the process with one sentence when there is no browser and none can be installed. */
export function ensureBrowser(): void {
  if (findBrowser(process.env, process.platform)) return;
  if (!chosenBrowser(process.env) && canInstallPackages() && installPackages(["chromium"])) return;
  console.error(missingBrowser(process.env));
  process.exit(1);
}
