import { teamRows } from "../read-models/teams.ts";
import type { Router } from "./router.ts";

export const teamsRouter: Router = { reader: { "teams.list": teamRows } };
