import { NoInput, query } from "./procedure.ts";

export const healthProcedures = {
  "health.ping": query(NoInput).answers<null>(),
};
