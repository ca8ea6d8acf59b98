import type { MenuItem } from "@quillmere/desktop-host/host.ts";
import { PLACES } from "@quillmere/schema/places.ts";
import type { ShellState } from "../../shared/shell-state.ts";
import { acceleratorFor } from "./accelerator.ts";
import type { MenuActions } from "./menu-actions.ts";
import { opens, registered, rendererItem, SEPARATOR, standard } from "./menu-items.ts";
import { workspaceMenu } from "./workspace-menu.ts";

export interface MenuState {
  platform: string;
  shell: ShellState;
  /** Whether this computer takes runs; nothing while its runtime has not reported. */
  accepting: boolean | undefined;
}

/** The whole menu bar. Most keys are only shown: the window's own key map answers them. */
export function appMenuTemplate(state: MenuState, actions: MenuActions): MenuItem[] {
  const isMac = state.platform === "darwin";
  return [
    appMenu(isMac, actions),
    fileMenu(state.shell, actions),
    editMenu(actions),
    viewMenu(actions),
    goMenu(actions),
    sessionMenu(),
    workspaceMenu(state.shell, state.accepting, actions),
    windowMenu(isMac, actions),
    helpMenu(actions),
  ];
}

function appMenu(isMac: boolean, actions: MenuActions): MenuItem {
  const macItems: MenuItem[] = [
    standard("mac-services"),
    SEPARATOR,
    standard("mac-hide", "Hide Quillmere"),
    standard("mac-hide-others"),
    standard("mac-show-all", "Show All"),
    SEPARATOR,
  ];
  return {
    label: "Quillmere",
    items: [
      standard("about", "About Quillmere"),
      { label: "Check for Updates...", click: actions.checkForUpdates },
      SEPARATOR,
      registered("Settings...", "settings", () => actions.openRoute({ kind: "settings" })),
      { label: "Watched Repos...", click: actions.showPrefs },
      { label: "Install quillmere command", click: actions.installCommand },
      SEPARATOR,
      ...(isMac ? macItems : []),
      standard("quit", "Quit Quillmere"),
    ],
  };
}

function fileMenu({ backend }: ShellState, actions: MenuActions): MenuItem {
  const openInBrowser = { label: "Open in Browser", click: actions.openInBrowser };
  return {
    label: "File",
    items: [
      registered("New Session", "newSession", () => actions.openRoute({ kind: "new" })),
      rendererItem("New Issue", "newIssue", actions, "new-issue"),
      rendererItem("New Tab", "newTab", actions, "new-tab"),
      registered("New Window", "newWindow", actions.newWindow),
      rendererItem("Reopen Closed Tab", "reopenTab", actions, "reopen-tab"),
      SEPARATOR,
      ...(backend === "hosted" ? [openInBrowser, SEPARATOR] : []),
      rendererItem("Close Tab", "closeTab", actions, "close-tab"),
      {
        ...standard("close-window", "Close Window"),
        key: acceleratorFor("closeWindow"),
        keyIs: "registered",
      },
    ],
  };
}

function editMenu(actions: MenuActions): MenuItem {
  return {
    label: "Edit",
    items: [
      standard("undo"),
      standard("redo"),
      SEPARATOR,
      standard("cut"),
      standard("copy"),
      standard("paste"),
      standard("paste-plain"),
      standard("select-all"),
      SEPARATOR,
      rendererItem("Find", "find", actions, "find"),
      rendererItem("Copy Link", "copyLink", actions, "copy-link"),
    ],
  };
}

function viewMenu(actions: MenuActions): MenuItem {
  const destination = (kind: "home" | "inbox" | "issues" | "sessions" | "knowledge") =>
    opens(PLACES[kind].title, { kind }, actions);
  return {
    label: "View",
    items: [
      rendererItem("Toggle Sidebar", "toggleSidebar", actions, "toggle-sidebar"),
      rendererItem("Toggle Changes Panel", "toggleChanges", actions, "toggle-changes"),
      SEPARATOR,
      destination("home"),
      destination("inbox"),
      destination("issues"),
      destination("sessions"),
      destination("knowledge"),
      {
        ...opens(PLACES.wendrel.title, { kind: "wendrel" }, actions),
        key: acceleratorFor("wendrel"),
        keyIs: "shown",
      },
      SEPARATOR,
      standard("zoom-reset", "Actual Size"),
      standard("zoom-in"),
      standard("zoom-out"),
      SEPARATOR,
      standard("full-screen", "Enter Full Screen"),
      { ...standard("developer-tools"), hidden: true },
    ],
  };
}

function goMenu(actions: MenuActions): MenuItem {
  return {
    label: "Go",
    items: [
      rendererItem("Back", "back", actions, "back"),
      rendererItem("Forward", "forward", actions, "forward"),
      SEPARATOR,
      rendererItem("Command Palette", "palette", actions, "palette"),
      SEPARATOR,
      rendererItem("Next Needs You", "nextNeedsYou", actions, "next-needs-you"),
      rendererItem("Previous Needs You", "prevNeedsYou", actions, "prev-needs-you"),
    ],
  };
}

/** The composer's keys, for reading only. */
function sessionMenu(): MenuItem {
  const shows = (label: string, key: string): MenuItem => ({
    label,
    key,
    keyIs: "shown",
    enabled: false,
  });
  return {
    label: "Session",
    items: [
      shows("Send", "Return"),
      shows("Interrupt and Send", "CmdOrCtrl+Return"),
      shows("Stop Run", "CmdOrCtrl+."),
    ],
  };
}

function windowMenu(isMac: boolean, actions: MenuActions): MenuItem {
  return {
    label: "Window",
    items: [
      standard("minimize"),
      standard("maximize"),
      SEPARATOR,
      rendererItem("Show Next Tab", "nextTab", actions, "next-tab"),
      rendererItem("Show Previous Tab", "prevTab", actions, "prev-tab"),
      ...(isMac ? [SEPARATOR, standard("mac-front", "Bring All to Front")] : []),
    ],
  };
}

function helpMenu(actions: MenuActions): MenuItem {
  return {
    label: "Help",
    items: [
      { label: "Quillmere Docs", click: actions.openDocs },
      rendererItem("Keyboard Shortcuts", "shortcuts", actions, "shortcuts"),
      { label: "Report a Problem", click: actions.reportProblem },
    ],
  };
}
