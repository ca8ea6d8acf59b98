import type { DispatchOptionsAnswer } from "@quillmere/schema/procedures/wendrel.ts";
import type { MainContext } from "../context.ts";
import { machinesOf } from "../read-models/machines.ts";
import { knownRepositories } from "../read-models/repositories.ts";

/** Where the caller's runs can go, and what they can work on. Nothing here runs in a cloud. */
export function dispatchOptions(
  context: Pick<MainContext, "sql" | "caller" | "workspace" | "now" | "machinesSeen">,
): DispatchOptionsAnswer {
  const { sql, caller, machinesSeen } = context;
  return {
    runtimes: machinesOf(sql, caller.principalId, machinesSeen),
    cloudHarnesses: [],
    repositories: knownRepositories(context).map(({ fullName }) => fullName),
    sampleRepositories: [],
  };
}
