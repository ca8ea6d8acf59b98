import { NoInput, query } from "./procedure.ts";

export const settingsProcedures = {
  /** How many members and agents the workspace has, without reading their lists. */
  "settings.summary": query(NoInput).answers<{ people: number; agents: number }>(),
};
