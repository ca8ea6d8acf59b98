import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** PowerShell takes up to some seconds to start, and an agent ends its hook after five. */
const PATIENCE_MS = 3_500;
/**
 * A command line may have line breaks, and signs that old code pages write as such: all but ASCII becomes "?".
 * `Write-Host` never breaks a long line.
 */
const LIST = `Get-CimInstance Win32_Process -Property ProcessId,ParentProcessId,CreationDate,Name,CommandLine |
ForEach-Object {
  $command = if ($_.Name -eq 'node.exe') { $_.CommandLine }
  "$($_.ProcessId) $($_.ParentProcessId) $($_.CreationDate.Ticks) $($_.Name)|$command" -replace '[^ -~]', '?'
} | Write-Host`;

export interface WindowsProcess {
  name: string;
  /** The command line of a Node program; empty for others. */
  command: string;
  /** The process that started it, which may have ended since. */
  parent: number;
  /** Grows with time. Windows gives the id of a process that has ended to another one. */
  began: number;
}

/** The processes of this computer by their ids. Fails when the system does not tell in time. */
export async function windowsProcesses(): Promise<Map<number, WindowsProcess>> {
  const args = ["-NoProfile", "-NonInteractive", "-Command", LIST];
  const { stdout } = await promisify(execFile)("powershell.exe", args, {
    timeout: PATIENCE_MS,
    windowsHide: true,
    maxBuffer: 16 * 1024 * 1024,
  });
  return processesIn(stdout);
}

/** `list` has a line for each process: its id, its parent's, when it began, and its name|command line. */
export function processesIn(list: string): Map<number, WindowsProcess> {
  const lines = list.matchAll(/^(\d+) (\d+) (\d*) (.*?)\|(.*?)\r?$/gm);
  return new Map(
    [...lines].map(([, id, parent, began, name = "", command = ""]) => [
      Number(id),
      { name, command, parent: Number(parent), began: Number(began) },
    ]),
  );
}

/** Ends a process on Windows with all that it started, as far as those between them still run. */
export function endTree(pid: number): void {
  const args = ["/pid", String(pid), "/t", "/f"];
  execFile("taskkill.exe", args, { windowsHide: true }, () => undefined);
}
