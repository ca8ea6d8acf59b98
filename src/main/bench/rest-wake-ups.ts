import { wakeUps } from "@quillmere/desktop-host/test-processes.ts";
import { inQuietMinute } from "../test-app/quiet-minute.ts";

export const name = "wake-ups of all processes in a quiet minute, a second";
export const goal = 20;

export async function ratio(): Promise<number> {
  return (await inQuietMinute(wakeUps)) / 60;
}
