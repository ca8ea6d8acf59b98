import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import type { ActionResult } from "../../shared/channels.ts";
import type { CliCommand } from "../cli/command.ts";
import { listedRepository, NOT_LISTED } from "./enabled-repositories.ts";
import { runEnable } from "./run-enable.ts";

/** Stops saving the sessions of one listed repository. What was saved stays. */
export async function removeRepository(
  cli: CliCommand | undefined,
  path: unknown,
  env: Environment,
): Promise<ActionResult> {
  const repository = listedRepository(path, env);
  if (!repository) return NOT_LISTED;
  const { name } = repository;
  const result = await runEnable(cli, ["disable", "--repository", repository.path], {
    cwd: homeFolder(env),
    // The list is shown on Local, wherever the computer saves.
    env: { QUILLMERE_BACKEND: "local" },
    timeoutMs: 180_000,
    timeoutMessage: `Removing ${name} took longer than 3 minutes and was stopped. Run quillmere disable --repository in a terminal to see why.`,
  });
  return result.ok ? result : { ok: false, message: `${name}: ${result.message}` };
}
