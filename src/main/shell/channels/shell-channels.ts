import { type ActionResult, IPC } from "../../../shared/channels.ts";
import { parseDeepLink } from "../../../shared/deep-links.ts";
import { webPathUrl } from "../web-urls.ts";
import { sharedRun } from "./shared-run.ts";
import type { ShellIpcDeps } from "./shell-ipc-deps.ts";
import { pushTo, type TrustedChannels } from "./trusted-channels.ts";

/** Backend, workspace, sign-in, tabs and windows. */
export function wireShellChannels(channels: TrustedChannels, deps: ShellIpcDeps): void {
  const { controller, system } = deps;
  channels.answer(IPC.shellGet, () => controller.getState());
  channels.answer(IPC.shellSwitch, (backend) => {
    if (backend !== "local" && backend !== "hosted") throw new Error("Unknown backend.");
    return controller.switchBackend(backend);
  });
  channels.answer(IPC.shellSwitchLocalWorkspace, (orgId) => {
    if (!isTextOrNull(orgId)) throw new Error("Name a Local workspace.");
    return controller.switchLocalWorkspace(orgId);
  });
  channels.answer(IPC.shellSwitchHostedWorkspace, (orgId) => {
    if (!isTextOrNull(orgId)) throw new Error("Name a hosted workspace.");
    return controller.switchHostedWorkspace(orgId);
  });
  channels.answer(IPC.shellRefreshHostedWorkspaces, () => controller.refreshHostedWorkspaces());
  channels.answerAction(IPC.shellRenameHostedWorkspace, (name) =>
    controller.renameHostedWorkspace(name),
  );

  channels.answerAction(IPC.shellSignIn, (chooseAccount) =>
    controller.signIn({ chooseAccount: chooseAccount === true }),
  );
  channels.answer(IPC.shellCancelSignIn, () => controller.cancelSignIn());
  channels.answer(IPC.shellConfirmAccount, (keep) => {
    if (typeof keep !== "boolean") throw new Error("Say whether to keep the new account.");
    return controller.confirmAccount(keep);
  });
  channels.answer(IPC.shellSignOut, () => controller.signOutAndRevoke());

  channels.answer(IPC.shellOpenInBrowser, (path) => {
    const { webUrl } = controller.getState();
    return system.openOutside(webPathUrl(webUrl, typeof path === "string" ? path : undefined));
  });
  channels.answer(IPC.shellOpenWindow, (link) => {
    const route = parseDeepLink(link);
    if (!route) throw new Error("Refused: not a place to open.");
    deps.openWindow(route);
  });
  channels.answerWindow(IPC.windowFullScreenGet, (window) => window?.state.fullScreen ?? false);
  channels.answer(IPC.initialRoute, () => deps.takeInitialRoute());
  channels.answer(IPC.shellSidebarWidth, (width) => controller.setSidebarWidth(width));
  channels.answer(IPC.shellGetTabs, () => controller.getTabs());
  channels.answer(IPC.shellSetTabs, (tabs, generation) => controller.setTabs(tabs, generation));

  wireMoves(channels, deps);
}

/** What changes where this computer saves. */
function wireMoves(channels: TrustedChannels, deps: ShellIpcDeps): void {
  const { controller } = deps;
  channels.answerAction(IPC.shellMoveMachine, async () => {
    const moved = await deps.moveMachineToHosted();
    if (!moved.ok) return moved;
    deps.declineMachineMove();
    const { backend, pinned, available } = controller.refresh();
    if (backend === "local" && pinned !== "local" && available.hosted) {
      controller.switchBackend("hosted");
    }
    return moved;
  });
  channels.answer(IPC.shellDeclineMove, () => {
    deps.declineMachineMove();
    return controller.refresh();
  });

  const localSetup = sharedRun<ActionResult>();
  channels.answerWindowAction(IPC.shellSetUpLocal, (window, options) => {
    if (controller.getState().pinned === "hosted") {
      return {
        ok: false,
        message: "This app was started with QUILLMERE_BACKEND=hosted, so it stays on the cloud.",
      };
    }
    return localSetup(async () => {
      const onLine = pushTo(window, IPC.shellLocalSetupLine);
      const result = await deps.setUpLocal(onLine, { move: isMoveConfirmed(options) });
      if (result.ok) {
        controller.refresh();
        controller.switchBackend("local");
      }
      return result;
    });
  });
}

function isMoveConfirmed(options: unknown): boolean {
  return (
    typeof options === "object" && options !== null && "move" in options && options.move === true
  );
}

function isTextOrNull(value: unknown): value is string | null {
  return value === null || typeof value === "string";
}
