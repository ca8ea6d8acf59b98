import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";

/** Where the app's update stands, as one sentence. */
export function updateLine(update: UpdateStatus): string {
  switch (update.status) {
    case "disabled":
      return update.reason;
    case "idle":
      return "Quillmere is up to date.";
    case "checking":
      return "Checking for updates.";
    case "available":
      return `Version ${update.version} is downloading.`;
    case "downloading":
      return `Downloading the update, ${update.percent}%.`;
    case "preparing":
      return `Version ${update.version} is downloaded. Getting it ready to install.`;
    case "ready":
      return `Version ${update.version} is ready. Restart Quillmere to finish.`;
    case "error":
      return update.message;
  }
}

/** Nothing to ask for while the answer is on its way, or never comes. */
export function canCheckForUpdates(update: UpdateStatus | undefined): boolean {
  return update !== undefined && ["idle", "available", "error"].includes(update.status);
}
