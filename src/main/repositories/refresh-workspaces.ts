import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import { saveWorkspaceList } from "@quillmere/api-client/hosted-workspaces.ts";
import { knownWorkspaceFrom } from "@quillmere/api-client/workspaces-file.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

const ONE_TRY = { attempts: 1, baseMs: 0, maxMs: 0 };

/**
 * Reads the person's workspaces from the hosted service into this computer's file. When that fails,
 * the saved list stays. `fresh` makes the service ask anew instead of answering from its last minute.
 */
export async function refreshWorkspaces(
  env: Environment,
  { fresh = false, now = Date.now }: { fresh?: boolean; now?: () => number } = {},
): Promise<void> {
  // A workspace may take nothing any more by the time that the answer, which still names it, is here.
  const askedAt = now();
  const userId = signedInUser(env);
  if (userId === undefined) return;
  try {
    const api = openHostedApi({ env, retry: ONE_TRY, timeoutMs: 8_000 });
    const answer = await api?.client.query("principals.workspaces", fresh ? { fresh } : {});
    if (!api || !answer || signedInUser(env) !== userId) return;
    const workspaces = answer.workspaces.flatMap((entry) => knownWorkspaceFrom(entry) ?? []);
    const list = { apiUrl: api.url, userId, workspaces };
    saveWorkspaceList(list, readEnabledRoots(env), env, () => askedAt);
  } catch {
    // Offline or refused.
  }
}
