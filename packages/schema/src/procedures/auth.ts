import { NoInput, query } from "./procedure.ts";

/** What a client needs to sign a person in with the hosted service. */
export interface CliConfig {
  issuer: string;
  clientId: string;
  callbackUrl?: string;
}

export const authProcedures = {
  "auth.cliConfig": query(NoInput).answers<CliConfig>(),
};
