import {
  certainEnabledRepositories,
  type EnabledRepository,
} from "@quillmere/api-client/enabled-repositories.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { NOTHING_SAVED } from "./words.ts";

/** The repositories that are saved on this computer. Without one the command has nothing to do. */
export function savedRepositories(env: Environment): EnabledRepository[] {
  const repositories = certainEnabledRepositories(env);
  if (repositories.length === 0) throw new Error(NOTHING_SAVED);
  return repositories;
}
