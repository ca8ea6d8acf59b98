import {
  type WindowsProcess,
  windowsProcesses,
} from "@quillmere/computer/programs/windows-processes.ts";
import { processAboveShells } from "./agent-process.ts";

/** The agent that runs this hook on Windows. Nothing when the system does not tell in time. */
export async function windowsAgent(): Promise<number | undefined> {
  return agentAmong(await windowsProcesses(), process.ppid);
}

export function agentAmong(
  processes: ReadonlyMap<number, WindowsProcess>,
  start: number,
): number | undefined {
  const agent = processAboveShells(start, (pid) => processes.get(pid));
  // A shell keeps the id of a parent that has ended.
  return agent !== undefined && processes.has(agent) ? agent : undefined;
}
