import { collectInOneThread } from "@quillmere/computer/memory/garbage-collection.ts";
import type { App } from "./app.ts";
import { type Launch, type LaunchOptions, prepareLaunch, windowPresentation } from "./launch.ts";
import type { DeepLinks } from "./links/deep-links.ts";
import { say } from "./log.ts";

/**
 * One app runs for each profile: a second one hands over what it was started with, and ends. The
 * browser starts while the larger part of the app is still being loaded.
 */
export async function startApp(options: LaunchOptions): Promise<App | undefined> {
  const launch = prepareLaunch(options);
  const { system } = launch.host;
  const links = Promise.withResolvers<DeepLinks>();
  const withLinks = (follow: (links: DeepLinks) => void) => void links.promise.then(follow);
  let app: App | undefined;
  const isFirst = await system.claimInstance((argv) => {
    if (app?.quit.isQuitting) return false;
    withLinks((links) => links.followLaunch(argv));
    return true;
  });
  if (!isFirst) {
    say("Quillmere runs already, and takes it from here.");
    return system.exit(0);
  }
  system.onOpenLink((url) => withLinks((links) => links.follow(url)));

  const spawned = Promise.withResolvers<void>();
  const showing = startShowing(launch, spawned.resolve);
  // It is awaited below, perhaps after it has failed.
  showing.catch(() => {}).finally(spawned.resolve);
  // To load the rest of the app keeps this thread busy: nothing could start the browser meanwhile.
  await spawned.promise;
  // The person's login shell is asked only now: to start it takes as long as to start the browser.
  void launch.findAgentPath();
  const { prepareApp, runApp } = await import("./run-app.ts");
  app = prepareApp(launch);
  links.resolve(app.links);
  await showing;
  await runApp(app);
  collectInOneThread();
  return app;
}

/** Settles when windows can be made. */
function startShowing({ host, env, mode }: Launch, onSpawn: () => void): Promise<void> {
  const { system } = host;
  const isUnseen = windowPresentation(mode) === "hidden";
  const hasDisplay = system.facts.platform !== "linux" || env.DISPLAY || env.WAYLAND_DISPLAY;
  if (!isUnseen && !hasDisplay) {
    say(
      "There is no display here, so the windows stay hidden. For a picture of one, run: QUILLMERE_DESKTOP_CAPTURE=window.png npm start",
    );
  }
  return system.start({ unseen: isUnseen || !hasDisplay, onSpawn });
}
