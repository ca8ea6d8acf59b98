import { tmpdir, userInfo } from "node:os";
import { resolve } from "node:path";
import { pathWithin } from "./files/path-within.ts";

/** Stops a test that would change what the developer's own computer does. */
export function assertNotRealHome(
  path: string,
  {
    // biome-ignore lint/style/noProcessEnv: it is about this process: a test's own `env` says nothing.
    testing = process.env.VITEST !== undefined,
    realHome,
  }: { testing?: boolean; realHome?: string } = {},
): void {
  if (!testing) return;
  const target = resolve(path);
  const scratch = [tmpdir(), "/tmp", "/private/tmp"];
  if (!realHome && scratch.some((folder) => pathWithin(folder, target))) return;
  // From the system's accounts, not from HOME: a HOME that points at the real folder is caught too.
  if (!pathWithin(realHome ?? userInfo().homedir, target)) return;
  throw new Error(
    `Refused: a test tried to write ${target} in the real home folder. Point HOME or QUILLMERE_LOCAL_DIR at a temporary directory.`,
  );
}
