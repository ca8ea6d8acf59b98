import type { Environment } from "@quillmere/computer/environment.ts";
import type { System } from "@quillmere/desktop-host/host.ts";
import { readFeedSettings } from "./feed.ts";
import { FeedClient, type FeedClientOptions } from "./feed-client.ts";
import { installBuild, waitingBuild } from "./install-build.ts";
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
  const { facts, profileFolder } = system;
  const feed = readFeedSettings(facts.resourcesFolder);
  const initial = updatePolicy({ mayUpdate, hasFeed: feed !== undefined }, facts, env);
  const file = waitingBuild(profileFolder, env);
  const packageKind = env.APPIMAGE ? "appimage" : "deb";
  const client =
    feed && initial.status === "idle"
      ? new FeedClient({
          feed,
          version: facts.version,
          buildName: `${facts.platform}-${facts.arch}-${packageKind}`,
          file,
          install: (options) => installBuild(file, env, options),
          onExit,
          quit,
        })
      : undefined;
  return new Updater({ ...told, client, initial, platform: facts.platform });
}
