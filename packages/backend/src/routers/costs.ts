import type { WorkspaceCost } from "@quillmere/schema/procedures/costs.ts";
import type { MainContext } from "../context.ts";
import { modelUsageIn } from "../read-models/model-usage.ts";
import { hostedOnly, Refusal } from "../refusal.ts";
import type { CloudCosts } from "../runs/cloud-runs.ts";
import type { Router } from "./router.ts";

export const costsRouter: Router = {
  main: {
    "costs.workspace": workspaceCost,
  },
};

const NOTHING_RUNS: CloudCosts = { usd: 0, sandboxHours: 0 };

async function workspaceCost(context: MainContext): Promise<WorkspaceCost> {
  const { sql, now, workspace, caller, ports } = context;
  if (workspace.side === "local") throw hostedOnly();
  if (!caller.isAdmin) throw new Refusal("FORBIDDEN", "Only a workspace admin can see usage.");
  const month = new Date(now).toISOString().slice(0, 7);
  const ours = modelUsageIn(sql, month, false);
  const ownKey = modelUsageIn(sql, month, true);
  const cloud = ports.cloudRuns?.(workspace);
  const { caps, ...compute } = (await cloud?.costs(month)) ?? NOTHING_RUNS;
  return {
    month,
    guards: !cloud ? "off" : caps ? "live" : "unavailable",
    compute: { ...compute, capUsd: caps?.compute ?? null },
    tokens: {
      countedUsd: ours.reduce((sum, { usd = 0 }) => sum + usd, 0),
      capUsd: caps?.tokens ?? null,
      unpricedCalls: ours.reduce((sum, { unpricedCalls }) => sum + unpricedCalls, 0),
      ours,
      ownKey,
    },
  };
}
