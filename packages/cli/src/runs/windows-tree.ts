import { isRunning } from "@quillmere/computer/is-running.ts";
import {
  type WindowsProcess,
  windowsProcesses,
} from "@quillmere/computer/programs/windows-processes.ts";

type Processes = ReadonlyMap<number, WindowsProcess>;

/**
 * All that a process has started on Windows, also through shells. Windows has no groups: what a shell
 * started stays when that ends, and nobody knows any more whose it was.
 */
export async function startedBy(pid: number): Promise<Processes> {
  const all = await listed();
  const started = new Map<number, WindowsProcess>();
  const parents = [pid];
  for (const parent of parents) {
    const { began = 0 } = all.get(parent) ?? {};
    for (const [id, one] of all) {
      // One that is older was started by somebody else, who had the same id.
      if (one.parent !== parent || one.began < began || started.has(id)) continue;
      started.set(id, one);
      parents.push(id);
    }
  }
  return started;
}

/** Ends those that still run. */
export async function endStarted(started: Processes): Promise<void> {
  if (![...started.keys()].some(isRunning)) return;
  const all = await listed();
  for (const [pid, { began }] of started) {
    if (all.get(pid)?.began !== began) continue;
    try {
      process.kill(pid);
    } catch {
      // It has ended by itself.
    }
  }
}

/** The processes of this computer; none when Windows does not tell them in time. */
function listed(): Promise<Processes> {
  return windowsProcesses().catch(() => new Map());
}
