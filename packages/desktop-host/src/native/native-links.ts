import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import type { LinkSchemeOptions } from "../desktop/link-scheme.ts";
import { claimLinksOnMac } from "./mac-links.ts";
import { claimLinksOnWindows } from "./windows-links.ts";

/**
 * Tells macOS or Windows that links of the scheme open the app. Once told, it is not told again: that
 * takes several programs, and the person may have chosen otherwise.
 */
export async function claimLinksNatively(
  options: LinkSchemeOptions,
  platform: "darwin" | "win32",
): Promise<void> {
  const { scheme, command, folder, home } = options;
  // Windows notes it for the account, whose own app would not claim the links again.
  if (platform === "win32" && path.relative(home, homedir()) !== "") return;
  const note = path.join(folder, "links.json");
  const claimed = JSON.stringify({ scheme, command });
  if (existsSync(note) && readFileSync(note, "utf8") === claimed) return;
  mkdirSync(folder, { recursive: true });
  await (platform === "darwin" ? claimLinksOnMac : claimLinksOnWindows)(options, note);
  writeFileSync(note, claimed);
}
