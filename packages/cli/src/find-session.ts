import { apiErrorCode } from "@quillmere/api-client/client-errors.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import type { LocalCalls } from "./local-calls.ts";

/** The shortest beginning of an id that is looked for has 6 characters. */
const SESSION_NAME = /^[0-9a-f-]{6,36}$/i;
const TOO_SHORT = /^[0-9a-f-]{1,5}$/i;

/** Whether a text can be a session's id, or the beginning of one. */
export function isSessionName(text: string): boolean {
  return SESSION_NAME.test(text);
}

/** A session of this computer, with the workspace that holds it; null is Personal. */
export async function findSession(
  idOrPrefix: string,
  local: LocalCalls,
  env: Environment,
): Promise<SessionHead & { workspace: string | null }> {
  const teams = readLocalWorkspaces(env).teams.map(({ orgId }) => orgId);
  // A session that moved to a team goes on there.
  for (const workspace of [...teams, null]) {
    const head = await local
      .client(workspace)
      .query("terminal.resolveSession", { idOrPrefix })
      .catch((error) => {
        // Several begin like that.
        if (apiErrorCode(error) === "BAD_REQUEST") throw error;
        return undefined;
      });
    if (head) return { ...head, workspace };
  }
  throw unknownSession(idOrPrefix);
}

export function unknownSession(name: string): Error {
  if (TOO_SHORT.test(name)) {
    return new Error(`"${name}" is too short: give at least 6 characters of the session's id.`);
  }
  return new Error(`The session "${name}" could not be found on this computer.`);
}
