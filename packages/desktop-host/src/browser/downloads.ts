import { constants } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { log } from "../log.ts";
import type { DevToolsSession } from "./devtools.ts";

export interface DownloadFolders {
  /** Where a file grows until it is whole. */
  growing: string;
  /** The person's own folder for downloads. */
  saved: string;
}

/** Saves what pages download. The browser itself would write over a file of the same name. */
export async function saveDownloads(browser: DevToolsSession, folders: DownloadFolders) {
  const names = new Map<string, string>();
  browser.on("Browser.downloadWillBegin", ({ guid, suggestedFilename }) => {
    names.set(guid, path.basename(suggestedFilename));
  });
  browser.on("Browser.downloadProgress", ({ guid, state }) => {
    const name = names.get(guid);
    if (!name || state === "inProgress") return;
    names.delete(guid);
    if (state === "canceled") return;
    save(path.join(folders.growing, guid), folders.saved, name).catch((error) =>
      log(`${name} was not saved: ${error}`),
    );
  });
  await browser.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folders.growing,
    eventsEnabled: true,
  });
}

async function save(file: string, folder: string, name: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const { name: stem, ext } = path.parse(name);
  for (let count = 0; ; count++) {
    const free = count === 0 ? name : `${stem} (${count})${ext}`;
    try {
      await copyFile(file, path.join(folder, free), constants.COPYFILE_EXCL);
      break;
    } catch (error) {
      const isTaken = error instanceof Error && "code" in error && error.code === "EEXIST";
      if (!isTaken) throw error;
    }
  }
  await rm(file);
}
