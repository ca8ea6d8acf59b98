import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { saveWorkspaceList } from "@quillmere/api-client/hosted-workspaces.ts";
import { knownWorkspaceFrom } from "@quillmere/api-client/workspaces-file.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { asked, type Hosted, openHosted } from "./hosted-calls.ts";

/** Reads the person's workspaces and Local teams anew and keeps the list for all programs. */
export async function refreshWorkspaceList(
  env: Environment,
  { url, userId, client }: Hosted = openHosted(env),
  now = Date.now,
): Promise<void> {
  // A workspace may take nothing any more by the time that the answer, which still names it, is here.
  const askedAt = now();
  const answer = await asked(client().query("principals.workspaces", { fresh: true }));
  const workspaces = answer.workspaces.flatMap((entry) => knownWorkspaceFrom(entry) ?? []);
  saveWorkspaceList({ apiUrl: url, userId, workspaces }, readEnabledRoots(env), env, () => askedAt);
}
