import { startOf } from "@quillmere/capture/processes.ts";
import { z } from "zod";
import { endGroup } from "./agent-process.ts";

/** An agent's process, as the order of its run names it. */
export const AgentMark = z.object({ pid: z.int().positive(), began: z.string() });
type AgentMark = z.infer<typeof AgentMark>;

/** Nothing on Windows: there Node sees to it that an agent ends with the process that started it. */
export async function markOf(pid: number | undefined): Promise<AgentMark | undefined> {
  if (pid === undefined || process.platform === "win32") return undefined;
  const began = await startOf(pid, process.platform);
  return began === undefined ? undefined : { pid, began };
}

/** Ends an agent that has outlived its run, with all that it started: nobody hears it any more. */
export async function endLeftAgent(agent: AgentMark): Promise<void> {
  if ((await markOf(agent.pid))?.began === agent.began) await endGroup(agent.pid);
}
