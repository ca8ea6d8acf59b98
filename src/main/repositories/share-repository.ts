import { saveSharingAnswer } from "@quillmere/api-client/sharing-answers.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { ActionResult } from "../../shared/channels.ts";
import { listedRepository, NOT_LISTED } from "./enabled-repositories.ts";

/** Shares a listed repository with the people who can read it, or takes back what was shared. */
export function shareRepository(
  path: unknown,
  isShared: unknown,
  env: Environment,
  now: () => number,
): ActionResult {
  const repository = listedRepository(path, env);
  if (!repository) return NOT_LISTED;
  if (typeof isShared !== "boolean") return { ok: false, message: "Say whether to share it." };
  saveSharingAnswer(repository.path, isShared, env, now);
  return { ok: true };
}
