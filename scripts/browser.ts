import {
  chosenBrowser,
  findBrowser,
  missingBrowser,
} from "@quillmere/desktop-host/find-browser.ts";
import { alone } from "./alone.mjs";
import { canInstallPackages, installPackages } from "./debian.ts";

const hasBrowser = () => findBrowser(process.env, process.platform) !== undefined;

/** Ends the process with one sentence when there is no browser and none can be installed. */
export async function ensureBrowser(): Promise<void> {
  if (hasBrowser() || (await alone(() => hasBrowser() || installBrowser()))) return;
  console.error(missingBrowser(process.env));
  process.exit(1);
}

async function installBrowser(): Promise<boolean> {
  const mayInstall = !chosenBrowser(process.env) && canInstallPackages();
  return mayInstall && installPackages(["chromium"]);
}
