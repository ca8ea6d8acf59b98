import { writeFile } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import type { HostWindow } from "@quillmere/desktop-host/host.ts";

/** Time for the fonts and the first answers, after the page has loaded. */
const CAPTURE_SETTLE_MS = 2_500;
/** A page that never loads must not keep the run for ever. */
const LONGEST_CAPTURE_MS = 60_000;

/** Settles with one line about the picture once it lies in the file. The window is never shown. */
export function capturePage(window: HostWindow, file: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error("the window did not draw in time")),
      LONGEST_CAPTURE_MS,
    );
    takePicture(window, file)
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}

async function takePicture(window: HostWindow, file: string): Promise<string> {
  if (!window.state.loaded) {
    await new Promise<void>((resolve) => void window.on("loaded", resolve));
  }
  await pause(CAPTURE_SETTLE_MS);
  const { png, width, height } = await window.picture();
  await writeFile(file, png);
  return `capture: wrote ${file} (${width}x${height})`;
}
