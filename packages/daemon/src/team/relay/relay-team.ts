import { authedFetch } from "@quillmere/api-client/authed-fetch.ts";
import { signInFailure } from "@quillmere/api-client/client-errors.ts";
import { readAnswerText } from "@quillmere/auth-client/answer-text.ts";
import { createCredentialTokenSource } from "@quillmere/auth-client/token-source.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { parseJson } from "@quillmere/computer/files/json-file.ts";
import { RelayEndpoint } from "@quillmere/schema/events/devices.ts";
import { RelayRoster, RelayTeamPeople } from "@quillmere/schema/relay/devices.ts";
import { OPEN_TEAM_POLICY, TeamPolicy } from "@quillmere/schema/team-policy.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { z } from "zod";
import { ActionError } from "../../actions/action.ts";
import { readTeamPolicy, saveTeamPolicy } from "../team-policies.ts";
import { UNREACHABLE } from "../words.ts";

/** Under the service's address. The workspace header names the team. */
export const RELAY_TEAM_PATH = "/v1/relay/team";

/** What a service tells the members of a team: where its relay is, and who takes part. */
export const RelayTeam = z.object({
  endpoint: RelayEndpoint,
  /** Principals are those of the team's own log. */
  roster: RelayRoster,
  people: RelayTeamPeople,
  policy: TeamPolicy,
});
export type RelayTeam = z.infer<typeof RelayTeam>;

export interface RelayTeamSource {
  env: Environment;
  apiUrl: string;
  orgId: string;
}

/**
 * Fails with an `ActionError`: "off" for what stays so, "unavailable" for what passes. Notes what a refusal
 * means for the team's policy.
 */
export async function fetchRelayTeam(
  { env, apiUrl, orgId }: RelayTeamSource,
  signal: AbortSignal,
): Promise<RelayTeam> {
  const tokens = createCredentialTokenSource({ env, apiUrl });
  const fetch = authedFetch({ tokens, workspace: orgId, fetch: globalThis.fetch });
  const response = await fetch(`${apiUrl}${RELAY_TEAM_PATH}`, { signal }).catch(unreachable);
  if (response.ok) {
    const { data, error } = RelayTeam.safeParse(
      await readAnswerText(response).then(parseJson, unreachable),
    );
    return data ?? unreachable(error);
  }
  await response.body?.cancel();
  if (response.status === 404) {
    // Nobody decides anything where there is no relay. Git carries what people share all the same.
    if (!readTeamPolicy(orgId, env)) {
      saveTeamPolicy(orgId, OPEN_TEAM_POLICY, env, { hasRelay: false });
    }
    throw new ActionError("off", "This service has no relay, so live sessions cannot be shared.");
  }
  if (response.status === 403) saveTeamPolicy(orgId, null, env);
  if (response.status === 401 || response.status === 403) {
    throw new ActionError("off", "You are not on this team any more.");
  }
  return unreachable(new Error(`The service answered ${response.status}.`));
}

function unreachable(cause: unknown): never {
  const sentence = signInFailure(cause) === "outdated" ? messageOf(cause) : UNREACHABLE;
  throw new ActionError("unavailable", sentence, 503, { cause });
}
