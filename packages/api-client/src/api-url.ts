import { normalizeApiUrl, readClientConfig } from "@quillmere/auth-client/client-config.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { localModeActive } from "./local-device.ts";
import { LOCAL_API_URL } from "./local-paths.ts";
import { RELEASE, type ReleaseRecord } from "./release.ts";

/** The API that this computer's clients talk to for work. */
export function configuredApiUrl(
  env: Environment,
  release: ReleaseRecord | undefined = RELEASE,
): string | undefined {
  return localModeActive(env) ? LOCAL_API_URL : hostedApiUrl(env, release);
}

/** The hosted API that this computer signs in to, whatever backend holds its work. */
export function hostedApiUrl(
  env: Environment,
  release: ReleaseRecord | undefined = RELEASE,
): string | undefined {
  const given = env.QUILLMERE_API_URL?.trim();
  return given ? normalizeApiUrl(given) : (readClientConfig(env)?.apiUrl ?? release?.apiUrl);
}
