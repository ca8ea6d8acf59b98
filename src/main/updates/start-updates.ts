import type { Environment } from "@quillmere/computer/environment.ts";
import type { System } from "@quillmere/desktop-host/host.ts";
import { readFeedSettings } from "./feed.ts";
import { FeedClient, type FeedClientOptions } from "./feed-client.ts";
import { buildKind } from "./install-build.ts";
import { updatePolicy } from "./update-policy.ts";
import { Updater, type UpdaterOptions } from "./updater.ts";

export interface StartUpdatesOptions
  extends Pick<UpdaterOptions, "onStatus" | "onFailure" | "log"> {
  system: Pick<System, "facts" | "profileFolder">;
  env: Environment;
  /** False in a working copy, a smoke run and a capture run. */
  mayUpdate: boolean;
  onExit: FeedClientOptions["onExit"];
  quit: FeedClientOptions["quit"];
}

/** Updates run only in a release that knows its feed. */
export function startAutoUpdate({
  system,
  env,
  mayUpdate,
  onExit,
  quit,
  ...told
}: StartUpdatesOptions): Updater {
  const { facts } = system;
  const feed = readFeedSettings(facts.resourcesFolder);
  const initial = updatePolicy({ mayUpdate, hasFeed: feed !== undefined }, facts, env);
  const kind = initial.status === "idle" ? buildKind(system, env) : undefined;
  const client =
    feed && kind
      ? new FeedClient({ ...kind, feed, version: facts.version, onExit, quit })
      : undefined;
  return new Updater({ ...told, client, initial, platform: facts.platform });
}
