import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { type ProcessFacts, processAboveShells } from "./agent-process.ts";

/** PowerShell takes up to some seconds to start, and the agent ends its hook after five. */
const PATIENCE_MS = 3_500;
const LIST = `Get-CimInstance Win32_Process -Property ProcessId,ParentProcessId,Name |
ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.Name)" }`;

/** The agent that runs this hook on Windows. Nothing when the system does not tell in time. */
export async function windowsAgent(): Promise<number | undefined> {
  const args = ["-NoProfile", "-NonInteractive", "-Command", LIST];
  const { stdout } = await promisify(execFile)("powershell.exe", args, {
    timeout: PATIENCE_MS,
    windowsHide: true,
    maxBuffer: 16 * 1024 * 1024,
  });
  return agentIn(stdout, process.ppid);
}

/** `list` has a line for each process: its id, its parent's, its name. */
export function agentIn(list: string, start: number): number | undefined {
  const processes = new Map<number, ProcessFacts>();
  for (const [, id, parent, name = ""] of list.matchAll(/^(\d+) (\d+) (.*?)\r?$/gm))
    processes.set(Number(id), { parent: Number(parent), name });
  const agent = processAboveShells(start, (pid) => processes.get(pid));
  // A shell keeps the id of a parent that has ended.
  return agent !== undefined && processes.has(agent) ? agent : undefined;
}
