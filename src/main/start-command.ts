import path from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { System } from "@quillmere/desktop-host/host.ts";
import { NODE_FLAGS } from "@quillmere/desktop-host/node-flags.ts";

/** What starts this app once more. */
export function startCommand(
  { packaged, executable, argv }: System["facts"],
  env: Environment,
): [program: string, ...args: string[]] {
  // The files of an AppImage lie in a folder that goes when it ends.
  if (packaged && env.APPIMAGE) return [env.APPIMAGE];
  const [, script] = argv;
  return [executable, ...NODE_FLAGS, ...(script ? [path.resolve(script)] : [])];
}
