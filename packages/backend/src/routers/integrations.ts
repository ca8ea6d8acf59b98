import type { MainContext } from "../context.ts";
import { moveNativeIssues } from "../issues/tracker-issues.ts";
import { hostedOnly } from "../refusal.ts";
import type { Trackers } from "../trackers/trackers.ts";
import type { Router } from "./router.ts";

export const integrationsRouter: Router = {
  main: {
    "integrations.list": (context) => context.ports.trackers?.entries(context) ?? [],
    "integrations.connect": async (context, wanted) => {
      await trackersOf(context).connect(context, wanted);
      return null;
    },
    "integrations.resync": (context, wanted) => {
      trackersOf(context).resync(context, wanted);
      return null;
    },
    "integrations.disconnect": async (context, { provider }) => {
      await trackersOf(context).disconnect(context, provider);
      return null;
    },
    "integrations.moveNativeIssues": (context, wanted) => {
      trackersOf(context);
      return moveNativeIssues(context, wanted);
    },
  },
};

function trackersOf({ workspace, ports }: MainContext): Trackers {
  if (workspace.side === "local" || !ports.trackers) throw hostedOnly();
  return ports.trackers;
}
