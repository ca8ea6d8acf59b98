import type { ApiClient } from "@quillmere/api-client/client.ts";
import { ProcedureCallError, signInFailure } from "@quillmere/api-client/client-errors.ts";
import { hostedApiUrl, openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import { machineClient } from "@quillmere/api-client/machine-client.ts";
import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { MachineContract } from "@quillmere/schema/procedures/contract.ts";
import { NO_SERVICE, SIGNED_OUT, UNREACHABLE } from "../words.ts";

export interface Hosted {
  url: string;
  userId: string;
  /** Procedures in a workspace; without one in that of the sign-in. */
  client(workspace?: string): ApiClient;
  /** The machine's own procedures. */
  machine: ApiClient<MachineContract>;
}

/** The hosted service with the person's sign-in, or the sentence about what is missing. */
export function openHosted(env: Environment): Hosted {
  const userId = readCredentials(credentialsPath(env))?.userId;
  if (!userId) throw new Error(SIGNED_OUT);
  const url = hostedApiUrl(env);
  const api = openHostedApi({ env, timeoutMs: 8_000 });
  if (!url || !api) throw new Error(NO_SERVICE);
  return {
    url,
    userId,
    client: (workspace) => api.client.forWorkspace(workspace),
    machine: machineClient({ ...env, QUILLMERE_BACKEND: "hosted" }),
  };
}

/** Turns what a failed call says into a sentence for the person. */
export async function asked<Answer>(call: Promise<Answer>): Promise<Answer> {
  try {
    return await call;
  } catch (cause) {
    const failure = signInFailure(cause);
    if (failure === "signed_out") throw new Error(SIGNED_OUT, { cause });
    if (failure === "network") throw new Error(UNREACHABLE, { cause });
    throw cause instanceof ProcedureCallError ? new Error(cause.message, { cause }) : cause;
  }
}
