import { chosenWorkspace } from "@quillmere/api-client/chosen-workspace.ts";
import { readWorkspacesFile } from "@quillmere/api-client/workspaces-file.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { ORG_ID } from "@quillmere/schema/ids.ts";
import type { SpokenResult } from "../../shared/bridge.ts";
import type { CliCommand } from "../cli/command.ts";
import { listedRepository, NOT_LISTED } from "./enabled-repositories.ts";
import { ownWorkspaces } from "./hosted-view.ts";
import { runEnable } from "./run-enable.ts";

/** Lets a listed repository sync to one of the person's hosted workspaces. */
export async function setRepositoryWorkspace(
  cli: CliCommand | undefined,
  path: unknown,
  orgId: unknown,
  env: Environment,
): Promise<SpokenResult> {
  const repository = listedRepository(path, env);
  if (!repository) return NOT_LISTED;
  if (typeof orgId !== "string" || !ORG_ID.test(orgId)) {
    return { ok: false, message: "Choose one of your workspaces." };
  }
  const workspace = ownWorkspaces(env).find((known) => known.orgId === orgId);
  if (!workspace) {
    const message =
      "That workspace is not one of yours. Sign in again if you were just added to it.";
    return { ok: false, message };
  }
  const { name } = repository;
  const syncs = `syncs to ${workspace.name}.`;
  const before = chosenWorkspace(repository.path, readWorkspacesFile(env), signedInUser(env));
  if (before?.orgId === orgId) return { ok: true, message: `${name} ${syncs}` };
  const result = await runEnable(cli, ["enable", "--workspace", orgId], {
    cwd: repository.path,
    timeoutMs: 180_000,
    timeoutMessage: `Choosing a workspace for ${name} took too long and was stopped. Run quillmere enable --workspace in it from a terminal to see why.`,
  });
  if (!result.ok) return { ok: false, message: `${name}: ${result.message}` };
  const message = before
    ? `${name} now ${syncs} New sessions go there; sessions already started stay in ${before.name}.`
    : `${name} ${syncs} Its waiting sessions go there now.`;
  return { ok: true, message };
}
