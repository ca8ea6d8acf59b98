import { decisionLog, decisionLogs } from "../issues/decisions.ts";
import type { Router } from "./router.ts";

export const decisionsRouter: Router = {
  reader: { "decisions.byIssue": decisionLogs, "decisions.log": decisionLog },
};
