import { RELEASE } from "@quillmere/api-client/release.ts";
import type { ToolCommand } from "@quillmere/daemon/ensure-daemon.ts";

/** How this tool is started again. A release is a program of its own, a working copy a script. */
export function ownCommand(): ToolCommand {
  const [, script] = process.argv;
  return { program: process.execPath, args: RELEASE || !script ? [] : [script] };
}
