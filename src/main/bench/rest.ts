import { processorMs } from "@quillmere/desktop-host/test-processes.ts";
import { inQuietMinute } from "../test-app/quiet-minute.ts";

export const name = "processor time of all processes in a quiet minute, in % of a core";
export const goal = 1;

export async function ratio(): Promise<number> {
  return (100 * (await inQuietMinute(processorMs))) / 60_000;
}
