import { hostedApiUrl } from "@quillmere/api-client/api-url.ts";
import { type ApiClient, createApiClient } from "@quillmere/api-client/client.ts";
import { ProcedureCallError, signInFailure } from "@quillmere/api-client/client-errors.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import { createCredentialTokenSource } from "@quillmere/auth-client/token-source.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { UNREACHABLE } from "@quillmere/daemon/team/words.ts";
import type { MachineContract } from "@quillmere/schema/procedures/contract.ts";
import { NO_SERVICE, SIGNED_OUT } from "../words.ts";

const CALL_MS = 8_000;
const ALL_CALLS_MS = 20_000;

export interface Hosted {
  url: string;
  userId: string;
  /** Procedures in a workspace; without one in that of the sign-in. */
  client(workspace?: string | null): ApiClient;
  /** The machine's own procedures. */
  machine: ApiClient<MachineContract>;
}

/**
 * The hosted service with the person's sign-in, or the sentence about what is missing. All calls
 * together end before the app would kill the command, so that a sentence still gets out.
 */
export function openHosted(env: Environment, allCallsMs = ALL_CALLS_MS): Hosted {
  const userId = signedInUser(env);
  if (!userId) throw new Error(SIGNED_OUT);
  const url = hostedApiUrl(env);
  if (!url) throw new Error(NO_SERVICE);
  const deadline = AbortSignal.timeout(allCallsMs);
  const options = {
    tokens: createCredentialTokenSource({ env, apiUrl: url }),
    timeoutMs: CALL_MS,
    fetch: (input: string | URL | Request, init?: RequestInit) =>
      fetch(input, {
        ...init,
        signal: init?.signal ? AbortSignal.any([init.signal, deadline]) : deadline,
      }),
  };
  const client = createApiClient({ url, ...options });
  return {
    url,
    userId,
    client: (workspace) => client.forWorkspace(workspace),
    machine: createApiClient<MachineContract>({ url: `${url}/machine`, ...options }),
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
