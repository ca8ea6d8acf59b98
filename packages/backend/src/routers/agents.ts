/*
 * Serves `agents.list` by handing it straight to `agentRows`.
 */
import { agentRows } from "../read-models/rosters.ts";
import type { Router } from "./router.ts";

export const agentsRouter: Router = {
  reader: {
    "agents.list": agentRows,
  },
};
