import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";

/** The account that this computer is signed in with, whatever backend holds its work. */
export function signedInUser(env: Environment): string | undefined {
  return readCredentials(credentialsPath(env))?.userId;
}
