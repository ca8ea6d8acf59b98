import type { WorkspaceCost } from "@quillmere/schema/procedures/costs.ts";
import type { ReadContext } from "../read-context.ts";
import { modelUsageIn } from "../read-models/model-usage.ts";
import { hostedOnly, Refusal } from "../refusal.ts";
import type { Router } from "./router.ts";

export const costsRouter: Router = {
  reader: {
    "costs.workspace": workspaceCost,
  },
};

/** Nothing runs in the cloud here yet: there is neither compute to pay for nor a cap. */
function workspaceCost({ sql, now, workspace, caller }: ReadContext): WorkspaceCost {
  if (workspace.side === "local") throw hostedOnly();
  if (!caller.isAdmin) throw new Refusal("FORBIDDEN", "Only a workspace admin can see usage.");
  const month = new Date(now).toISOString().slice(0, 7);
  const ours = modelUsageIn(sql, month, false);
  return {
    month,
    guards: "off",
    compute: { usd: 0, capUsd: null, sandboxHours: 0 },
    tokens: {
      countedUsd: ours.reduce((sum, { usd = 0 }) => sum + usd, 0),
      capUsd: null,
      unpricedCalls: ours.reduce((sum, { unpricedCalls }) => sum + unpricedCalls, 0),
      ours,
      ownKey: modelUsageIn(sql, month, true),
    },
  };
}
