import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";

/** Whoever opens a named pipe waits for its other end, and holds a thread that all files need. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Opens a file to read it. Rejects for pipes, devices and folders. */
export async function openFile(path: string): Promise<FileHandle> {
  const file = await open(path, WITHOUT_WAITING);
  if ((await file.stat()).isFile()) return file;
  await file.close();
  throw new Error("This is not a regular file.");
}

export async function readText(path: string): Promise<string> {
  const file = await openFile(path);
  try {
    return await file.readFile("utf8");
  } finally {
    await file.close();
  }
}
