import { readFileSync } from "node:fs";
import path from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { System } from "@quillmere/desktop-host/host.ts";
import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";

/** Whether this build updates itself. `mayUpdate` is false for a working copy, smoke and capture runs. */
export function updatePolicy(
  { mayUpdate, hasFeed }: { mayUpdate: boolean; hasFeed: boolean },
  { platform, resourcesFolder }: Pick<System["facts"], "platform" | "resourcesFolder">,
  env: Environment,
): Extract<UpdateStatus, { status: "idle" | "disabled" }> {
  const development = disabled("Updates are off in development builds.");
  if (!mayUpdate) return development;
  if (env.QUILLMERE_DISABLE_UPDATES === "1") {
    return disabled("Updates are turned off (QUILLMERE_DISABLE_UPDATES).");
  }
  if (platform === "linux" && !env.APPIMAGE && readPackageType(resourcesFolder) !== "deb") {
    return disabled("This Linux build updates through your package manager.");
  }
  return hasFeed ? { status: "idle" } : development;
}

function disabled(reason: string) {
  return { status: "disabled", reason } as const;
}

/** How this build was packaged: the packager leaves a word about it. */
function readPackageType(resourcesFolder: string): string | undefined {
  try {
    return readFileSync(path.join(resourcesFolder, "package-type"), "utf8").trim();
  } catch {
    return undefined;
  }
}
