import { teamPrincipalId } from "@quillmere/api-client/team-principal.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { z } from "zod";
import { TeamList } from "./team-list.ts";

/** What a teammate may do in this person's live sessions. */
export const WatcherRight = z.enum(["none", "watch", "steer"]);
export type WatcherRight = z.infer<typeof WatcherRight>;

/** A teammate about whom the person decided something. */
const Watcher = z.object({ userId: z.string().min(1), name: z.string(), right: WatcherRight });
export type Watcher = z.infer<typeof Watcher>;

/** Teammates may watch. Steering an agent means giving orders on this computer: that takes a yes. */
const UNDECIDED: WatcherRight = "watch";

const watchers = new TeamList("watchers", Watcher);

export function readWatchers(env: Environment): Watcher[] {
  return watchers.read(env);
}

export function saveWatcher(watcher: Watcher, env: Environment): void {
  watchers.change(env, (people) => [
    ...people.filter(({ userId }) => userId !== watcher.userId),
    watcher,
  ]);
}

/** The principal is the one that the person has in the team. */
export function rightOf(
  principalId: string,
  orgId: string,
  watchers: readonly Watcher[],
): WatcherRight {
  const watcher = watchers.find(({ userId }) => teamPrincipalId(orgId, userId) === principalId);
  return watcher?.right ?? UNDECIDED;
}
