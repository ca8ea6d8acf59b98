import { NoInput, query } from "./procedure.ts";

export const repositoryProcedures = {
  "repositories.list": query(NoInput).answers<{ fullName: string }[]>(),
};
