import { userInfo } from "node:os";
import path from "node:path";
import { Bridge } from "./bridge.ts";
import type { BrowserRun } from "./browser-run.ts";
import { BrowserKeeper } from "./browser-run.ts";
import { BrowserWindows } from "./browser-windows.ts";
import { SessionBus } from "./bus.ts";
import type { Companion } from "./companion.ts";
import { desktopDialogs } from "./dialogs.ts";
import { readDisplays } from "./displays.ts";
import { downloadFolder } from "./download-folder.ts";
import { appFacts } from "./facts.ts";
import { findBrowser } from "./find-browser.ts";
import { Frames } from "./frame.ts";
import type { DesktopHost, HostOptions } from "./host.ts";
import { log } from "./log.ts";
import { MenuActions } from "./menu-actions.ts";
import { DesktopNotifications } from "./notifications.ts";
import { Pages } from "./pages.ts";
import { systemProfileFolder } from "./profile-folder.ts";
import { Spelling } from "./spelling.ts";
import { DesktopSystem } from "./system.ts";
import { DesktopTheme } from "./theme.ts";
import { DesktopTray } from "./tray.ts";
import { AppWindows } from "./windows.ts";
import { XServer } from "./x11.ts";
import { X11Windows } from "./x11-windows.ts";

export function createDesktopHost(options: HostOptions) {
  const { env, name } = options;
  const facts = appFacts(process);
  const busOnce = once(() => SessionBus.connect(env));
  const xServer = once(async () => {
    if (facts.platform === "linux" && env.DISPLAY) return XServer.connect(env.DISPLAY);
    return undefined;
  });
  const pages = new Pages({
    folder: options.pages,
    devServer: options.devServer,
    onLeave: (frameId, url) => windows.followLink(frameId, url),
  });
  const bridge = new Bridge({
    pages,
    scriptFile: options.bridgeScript,
    platform: facts.platform,
    onTheme: () => void theme.refresh().catch(() => {}),
  });
  const spelling = new Spelling(() => path.join(system.profileFolder, "dictionary.txt"));
  const menu = new Frames({
    platform: facts.platform,
    spelling,
    run: (item, chosenIn) => actions.run(item, chosenIn),
  });
  const windows = new AppWindows({
    pages,
    bridge,
    drawFrame: (page, framed) => menu.attach(page, framed),
  });
  const theme = new DesktopTheme(busOnce);
  let keeper: BrowserKeeper | undefined;
  let companion = Promise.withResolvers<Companion>();

  async function start({ unseen }: { unseen: boolean }): Promise<void> {
    const executable = findBrowser(env, facts.platform);
    if (!executable) {
      throw new Error(
        "Quillmere shows its windows with Chromium, Chrome, Edge or Brave, and found none of them.",
      );
    }
    // The desktop answers while the browser starts.
    const portal = unseen ? undefined : theme.followPortal();
    void xServer();
    keeper = new BrowserKeeper({
      browser: {
        executable,
        profile: path.join(system.profileFolder, "browser"),
        name,
        ownSchemes: [options.scheme, "mailto"],
        unseen,
        env,
        isRoot: process.getuid?.() === 0,
      },
      pages,
      downloads: downloadFolder(env, env.HOME || userInfo().homedir),
      onRun: (run) => use(run, unseen, portal),
      onEnd: () => {
        companion = Promise.withResolvers();
        windows.pause();
      },
    });
    await keeper.start();
  }

  async function use(run: BrowserRun, unseen: boolean, portal?: Promise<void>): Promise<void> {
    const showDisplays = async () => {
      const displays = await readDisplays(run.companion);
      windows.setWorkAreas(displays.workAreas);
      return displays;
    };
    run.companion.on("displays", () => void showDisplays().catch(() => {}));
    const [displays, server] = await Promise.all([
      showDisplays(),
      unseen ? undefined : xServer(),
      Promise.resolve(portal).then(() => theme.follow(run.companion)),
      notifications.start(run.companion),
    ]);
    companion.resolve(run.companion);
    windows.runIn(
      server
        ? new X11Windows({
            ...run,
            server,
            windowClass: name,
            scale: server.widthPixels / displays.width,
            drawsFrame: env.QUILLMERE_FRAME !== "system",
          })
        : new BrowserWindows({ ...run, unseen }),
    );
  }

  const system = new DesktopSystem({
    host: options,
    facts,
    profileFolder: systemProfileFolder(name, facts.platform),
    bus: busOnce,
    theme,
    companion: () => companion.promise,
    start,
    forceTheme: (forced) => windows.forceTheme(forced),
    idleSeconds: async () => {
      const idleMs = await (await xServer())?.idleMs();
      return idleMs === undefined ? undefined : idleMs / 1000;
    },
  });
  const notifications = new DesktopNotifications({
    bus: busOnce,
    platform: facts.platform,
    icon: `data:image/png;base64,${Buffer.from(options.icon).toString("base64")}`,
    log,
  });
  const dialogs = desktopDialogs({
    name,
    platform: facts.platform,
    packaged: facts.packaged,
    bus: busOnce,
    env,
    home: env.HOME || userInfo().homedir,
    isDark: () => system.dark,
    open: (dialog) => windows.openDialog(dialog),
    systemName: (window) => windows.systemName(window),
    log,
  });
  const actions = new MenuActions({
    name,
    version: facts.version,
    dialogs,
    quit: () => system.quit(),
  });
  const tray = new DesktopTray({
    name,
    pid: process.pid,
    bus: busOnce,
    theme,
    run: (item) => actions.run(item),
    log,
  });
  const host = { windows, menu, tray, dialogs, notifications, system } satisfies DesktopHost;
  return { ...host, stop: async () => keeper?.stop() };
}

function once<Value>(make: () => Value): () => Value {
  let made: { value: Value } | undefined;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}
