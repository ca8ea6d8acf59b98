import { chmod, copyFile, mkdir, readdir, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { renameOver } from "@quillmere/computer/files/atomic-replace.ts";

const OLD_COPY = ".quillmere.old.";

/** Puts a program in place of another, which works until the new one stands there whole. */
export async function swapCopy(
  fresh: string,
  bin: string,
  { platform, now = Date.now }: { platform: string; now?: () => number },
): Promise<void> {
  const folder = dirname(bin);
  const temporary = join(folder, `.quillmere.new.${process.pid}`);
  await mkdir(folder, { recursive: true });
  let aside: string | undefined;
  try {
    await copyFile(fresh, temporary);
    await chmod(temporary, 0o755);
    if (platform === "win32") aside = await stepAside(folder, bin, now());
    renameOver(temporary, bin);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    if (aside) await rename(aside, bin).catch(() => {});
    throw error;
  }
}

/** Windows does not replace a program that runs, but lets it be renamed. */
async function stepAside(folder: string, bin: string, now: number): Promise<string | undefined> {
  for (const name of await readdir(folder)) {
    // One that still runs stays until a later install.
    if (name.startsWith(OLD_COPY)) await rm(join(folder, name)).catch(() => {});
  }
  const aside = join(folder, `${OLD_COPY}${process.pid}.${now}.exe`);
  return rename(bin, aside).then(
    () => aside,
    () => undefined,
  );
}
