import type { Environment } from "@quillmere/computer/environment.ts";
import type { EnabledRepository } from "@quillmere/schema/bridge/repositories.ts";
import type { SpokenResult } from "../../shared/bridge.ts";
import type { LocalTeamOption, ShellState } from "../../shared/shell-state.ts";
import { localRepositories } from "./local-memberships.ts";
import { PERSONAL_OPTION } from "./local-view.ts";

/** The shell's facts from before the choice. */
export interface LocalChoiceFacts {
  env: Environment;
  teams: LocalTeamOption[];
  /** The team that this computer shared with while Local was one place. */
  sharedWith: LocalTeamOption | null;
}

/** The Local team that the window goes on with when Local stops being one place, if any. */
export function teamToShowAfterFirstChoice(
  before: Pick<ShellState, "backend" | "localPerTeam" | "localTeam">,
  after: Pick<ShellState, "localPerTeam">,
  workspace: unknown,
): string | undefined {
  if (before.localPerTeam || !after.localPerTeam || before.backend !== "local") return undefined;
  if (typeof workspace === "string" && workspace !== PERSONAL_OPTION.orgId) return workspace;
  return before.localTeam?.orgId;
}

/** The first choice on a computer moves its other repositories to the team that it shared with. */
export function othersMoved(
  repository: EnabledRepository,
  { env, sharedWith }: LocalChoiceFacts,
  what = "",
): string {
  const hasOthers = localRepositories(env).some(({ path }) => path !== repository.path);
  return sharedWith && hasOthers
    ? `Repositories you turned on earlier moved to ${sharedWith.name}${what}.`
    : "";
}

export function notRecorded(name: string, command: string): SpokenResult {
  return no(
    `${name}: the choice was not recorded, so Local works as it did. Run quillmere ${command} in it from a terminal to see why.`,
  );
}

export function yes(...parts: string[]): SpokenResult {
  return { ok: true, message: parts.filter((part) => part !== "").join(" ") };
}

export function no(message: string): SpokenResult {
  return { ok: false, message };
}
