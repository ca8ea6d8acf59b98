import { userInfo } from "node:os";
import path from "node:path";
import { HostBrowser } from "./browser/host-browser.ts";
import { SessionBus } from "./bus/bus.ts";
import { DesktopNotifications } from "./desktop/notifications.ts";
import { DesktopTheme } from "./desktop/theme.ts";
import { DesktopTray } from "./desktop/tray.ts";
import { desktopDialogs } from "./dialogs/dialogs.ts";
import { appFacts } from "./facts.ts";
import { Frames } from "./frame/frame.ts";
import { MenuActions } from "./frame/menu-actions.ts";
import { Spelling } from "./frame/spelling.ts";
import type { DesktopHost, HostOptions, MenuItem } from "./host.ts";
import { log } from "./log.ts";
import { helperCommand } from "./native/helper-command.ts";
import { NativeDesktop } from "./native/native-desktop.ts";
import { Bridge } from "./pages/bridge.ts";
import { Pages } from "./pages/pages.ts";
import { DesktopSystem } from "./system.ts";
import { DesktopWindows } from "./windows/windows.ts";

/** Joins the parts of the host. Nothing runs before `system.start`. */
export function createDesktopHost(options: HostOptions) {
  const { env, name } = options;
  const facts = appFacts(process);
  const { platform } = facts;
  const bus = once(() => SessionBus.connect(env));
  const theme = new DesktopTheme(bus);

  const pages = new Pages({
    folder: options.pages,
    devServer: options.devServer,
    icon: options.icon,
    onLeave: (frameId, url) => windows.followLink(frameId, url),
  });
  const notifications = new DesktopNotifications({
    name,
    entry: options.scheme,
    bus,
    platform,
    icon: options.icon,
    log,
  });
  const bridge = new Bridge({
    pages,
    scriptFile: options.bridgeScript,
    platform,
    notifications,
    onTheme: () => void theme.refresh().catch(() => {}),
  });
  const frames = new Frames({
    platform,
    spelling: new Spelling(() => path.join(system.profileFolder, "dictionary.txt")),
    run: (item, chosenIn) => actions.run(item, chosenIn),
  });
  const windows = new DesktopWindows({
    pages,
    bridge,
    drawFrame: (page, framed) => frames.attach(page, framed),
    onNeed: () => browser.wake(),
    setOverlay: (...overlay) => void native.setOverlay(...overlay),
  });
  const browser = new HostBrowser({
    app: options,
    platform,
    pages,
    windows,
    theme,
    notifications,
    onScreenGone: () => process.kill(process.pid, "SIGTERM"),
    onActivate: () => system.activate(),
    onQuit: () => system.quit(),
  });
  const system = new DesktopSystem({
    app: options,
    facts,
    bus,
    theme,
    windows,
    browser,
    notifications,
  });

  const dialogs = desktopDialogs({
    name,
    platform,
    packaged: facts.packaged,
    bus,
    env,
    home: env.HOME || userInfo().homedir,
    isDark: () => system.dark,
    pickNatively: (folder) => native.pickFolders(folder),
    open: (dialog) => windows.openDialog(dialog),
    systemName: (window) => windows.systemName(window),
    log,
  });
  const actions = new MenuActions({
    name,
    version: facts.version,
    platform,
    dialogs,
    quit: () => system.quit(),
    inspect: (targetId) =>
      void browser.inspect(targetId).catch((error) => log(`No developer tools: ${error}`)),
    changeApps: (does) => void native.changeApps(does),
  });
  const run = (item: MenuItem) => actions.run(item);
  const processId = () => browser.processId();
  const helper = helperCommand(platform);
  const native = new NativeDesktop({ platform, helper, env, processId, run, log });
  const folder = () => system.profileFolder;
  const busTray = new DesktopTray({ name, pid: process.pid, folder, bus, theme, run, log });

  return {
    windows,
    menu: frames,
    tray: platform === "linux" ? busTray : native.tray,
    dialogs,
    notifications,
    system,
    async stop() {
      native.stop();
      await browser.stop();
    },
  } satisfies DesktopHost;
}

function once<Value>(make: () => Value): () => Value {
  let made: { value: Value } | undefined;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}
