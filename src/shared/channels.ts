/** Every channel between the windows and the background process, but for the preferences window's own. */
export const IPC = {
  shellGet: "shell:get",
  shellState: "shell:state",
  shellSwitch: "shell:switch-backend",
  shellSwitchLocalWorkspace: "shell:switch-local-workspace",
  shellSwitchHostedWorkspace: "shell:switch-hosted-workspace",
  shellRefreshHostedWorkspaces: "shell:refresh-hosted-workspaces",
  shellRenameHostedWorkspace: "shell:rename-hosted-workspace",
  shellMoveMachine: "shell:move-machine",
  shellDeclineMove: "shell:decline-move",
  shellSignIn: "shell:sign-in",
  shellCancelSignIn: "shell:cancel-sign-in",
  shellConfirmAccount: "shell:confirm-account",
  shellSignOut: "shell:sign-out",
  shellOpenInBrowser: "shell:open-in-browser",
  shellOpenWindow: "shell:open-window",
  shellSidebarWidth: "shell:sidebar-width",
  shellGetTabs: "shell:get-tabs",
  shellSetTabs: "shell:set-tabs",
  shellSetUpLocal: "shell:set-up-local",
  shellLocalSetupLine: "shell:local-setup-line",

  apiQuery: "api:query",
  apiMutate: "api:mutate",
  apiStreamStart: "api:stream-start",
  apiStreamFrame: "api:stream-frame",
  apiStreamCancel: "api:stream-cancel",

  navigate: "nav:navigate",
  initialRoute: "nav:initial-route",
  command: "nav:command",

  updatesGet: "updates:get",
  updatesStatus: "updates:status",
  updatesCheck: "updates:check",
  updatesInstall: "updates:install",

  cliStatus: "cli:status",
  cliInstall: "cli:install",
  cliTakeNotice: "cli:take-notice",

  localPickRepositories: "local:pick-repositories",
  localEnableRepositories: "local:enable-repositories",
  localEnableLine: "local:enable-line",
  localEnableProgress: "local:enable-progress",
  localSuggestRepositories: "local:suggest-repositories",
  localGitStatus: "local:git-status",
  localInstallGit: "local:install-git",
  localHarnessSignIn: "local:harness-sign-in",
  localEnabledRepositories: "local:enabled-repositories",
  localRemoveRepository: "local:remove-repository",
  localShareRepository: "local:share-repository",
  localRepositoryWorkspaces: "local:repository-workspaces",
  localSetRepositoryWorkspace: "local:set-repository-workspace",
  localRepositoryLocalWorkspaces: "local:repository-local-workspaces",
  localSetRepositoryLocalWorkspace: "local:set-repository-local-workspace",
  localSetRepositoryLocalMembership: "local:set-repository-local-membership",
  localLinearStatus: "local:linear-status",
  localLinearConnect: "local:linear-connect",
  localLinearDisconnect: "local:linear-disconnect",

  issuesSync: "issues:sync",

  teammatesSessions: "teammates:sessions",
  teammatesOpen: "teammates:open",
  teammatesMemories: "teammates:memories",
  teammatesLive: "teammates:live",
  teammatesLiveOpen: "teammates:live-open",
  teammatesLiveTail: "teammates:live-tail",
  teammatesLiveSteer: "teammates:live-steer",
  teammatesLiveLeave: "teammates:live-leave",

  sessionInviteCommand: "session-invites:command",

  whyResolve: "why:resolve",
  whyOpen: "why:open",
  whyFork: "why:fork",
  whyForkSession: "why:fork-session",

  openExternal: "app:open-external",
  startDictation: "app:start-dictation",
  appSetBadge: "app:set-badge",

  telemetryStatus: "telemetry:status",
  telemetrySet: "telemetry:set",

  attachmentStore: "attachments:store",
  attachmentReadImage: "attachments:read-image",

  runtimeThisMachine: "runtime:this-machine",
  runtimeStatus: "runtime:status",
  runtimeSetAccepting: "runtime:set-accepting",
  runtimeSetUpForMe: "runtime:set-up-for-me",
  runtimeAskAgain: "runtime:ask-again",
  runtimeApprovals: "runtime:approvals",
  runtimeRevoke: "runtime:revoke",
  runtimeSetMode: "runtime:set-mode",
  runtimeHarnesses: "runtime:harnesses",
  runtimeSetUp: "runtime:set-up",

  windowFullScreenGet: "window:full-screen-get",
  windowFullScreen: "window:full-screen",

  outboxParked: "outbox:parked",
  outboxSendAsMe: "outbox:send-as-me",
  outboxDiscard: "outbox:discard",
  outboxRefused: "outbox:refused",
  outboxRetryRefused: "outbox:retry-refused",
  outboxDiscardRefused: "outbox:discard-refused",

  teamKeys: "team:keys",
  teamCreateKey: "team:create-key",
  teamAddKey: "team:add-key",
  teamUseKey: "team:use-key",

  localTeamView: "local-team:view",
  localTeamCreate: "local-team:create",
  localTeamRename: "local-team:rename",
  localTeamUse: "local-team:use",
  localTeamInvite: "local-team:invite",
  localTeamInvitations: "local-team:invitations",
  localTeamRevoke: "local-team:revoke",
  localTeamMembers: "local-team:members",
  localTeamInvited: "local-team:invited",
  localTeamAccept: "local-team:accept",
} as const;

export type Channel = (typeof IPC)[keyof typeof IPC];

/** The menu's commands that a window carries out. */
const MENU_COMMANDS = [
  "new-issue",
  "new-tab",
  "reopen-tab",
  "close-tab",
  "find",
  "copy-link",
  "toggle-sidebar",
  "toggle-changes",
  "back",
  "forward",
  "palette",
  "next-needs-you",
  "prev-needs-you",
  "next-tab",
  "prev-tab",
  "shortcuts",
] as const;

export type MenuCommand = (typeof MENU_COMMANDS)[number];

/** The only streamed endpoints that a window may open. */
export const STREAM_PATHS = ["/wendrel/turn", "/realtime/doc-stream", "/realtime/stream"] as const;

export type StreamPath = (typeof STREAM_PATHS)[number];

/** One part of an answer that comes piece by piece. Exactly one "end" or "error" comes last. */
export type StreamFrame =
  | { kind: "data"; value: unknown }
  | { kind: "end" }
  | { kind: "error"; status: number | null; code: string | null; message: string };

/** The answer of a procedure. Its failures are data: a call over the bridge does not throw them. */
export type CallResult<Answer = unknown> =
  { ok: true; data: Answer } | { ok: false; error: { message: string; code: string | null } };

/** The answer of an action: its own fields, or a sentence for the person. */
export type ActionResult<Fields = unknown> =
  ({ ok: true } & Fields) | { ok: false; message: string };

/** The dotted name of a procedure. What a caller may do there is the backend's to decide. */
export function isProcedurePath(path: unknown): path is string {
  return (
    typeof path === "string" &&
    path.length <= 128 &&
    /^[A-Za-z][A-Za-z0-9]*(?:\.[A-Za-z][A-Za-z0-9]*)+$/.test(path)
  );
}

export function isStreamPath(path: unknown): path is StreamPath {
  return STREAM_PATHS.some((known) => known === path);
}
