import type { Environment } from "@quillmere/computer/environment.ts";
import type { System, Windows } from "@quillmere/desktop-host/host.ts";
import type { EnablePlan, EnableProgress } from "@quillmere/schema/bridge/repositories.ts";
import type { Route } from "@quillmere/schema/places.ts";
import type { Bridge, EnableResult } from "../../../shared/bridge.ts";
import type { ActionResult } from "../../../shared/channels.ts";
import type { ShellController } from "../shell-controller.ts";

/**
 * A service's end of a call that a window makes. Its arguments are `unknown`, since they come from
 * the page as they are: the service checks them.
 */
type Served<Call> = Call extends (...args: infer Args) => Promise<infer Answer>
  ? (...args: { [Index in keyof Args]: unknown }) => Answer | Promise<Answer>
  : never;

/** Everything that the windows' channels call. Arguments that are not `unknown` are checked. */
export interface ShellIpcDeps {
  env: Environment;
  windows: Windows;
  system: Pick<System, "facts" | "openOutside" | "startDictation">;
  controller: ShellController;
  /** Whether an address is the app's own main page. */
  isTrustedUrl: (url: string) => boolean;

  /** Answers the route that waits for the main window, once. */
  takeInitialRoute: () => Route | null;
  openWindow: (route: Route) => void;
  setDockBadge: Served<Bridge["app"]["setBadge"]>;
  telemetry: TelemetryService;
  updates: UpdatesService;
  cli: CliInstallService;

  /** Moves this computer's capture back to the hosted service. */
  moveMachineToHosted: () => Promise<ActionResult>;
  /** Notes that the person was asked about that move. */
  declineMachineMove: () => void;
  setUpLocal: (onLine: Lines, options: { move: boolean }) => Promise<ActionResult>;
  repositories: RepositoriesService;
  firstRun: FirstRunService;
  linear: LinearService;

  issues: IssuesService;
  sessionInvites: SessionInvitesService;
  teammates: TeammatesService;
  teammatesLive: { live: Served<Bridge["teammatesLive"]["list"]> };
  teammateJoin: TeammateJoinService;
  why: WhyService;

  runtime: RuntimeService;
  outbox: OutboxService;
  team: TeamService;
}

type Lines = (line: string) => void;

interface TelemetryService {
  status: Served<Bridge["telemetry"]["status"]>;
  setOn: Served<Bridge["telemetry"]["setOn"]>;
}

interface UpdatesService {
  get: Served<Bridge["updates"]["getStatus"]>;
  check: Served<Bridge["updates"]["check"]>;
  install: Served<Bridge["updates"]["install"]>;
}

interface CliInstallService {
  status: Served<Bridge["cli"]["status"]>;
  install: Served<Bridge["cli"]["install"]>;
  /** Answers the launch's notice, once. */
  takeNotice: Served<Bridge["cli"]["takeNotice"]>;
}

interface RepositoriesService {
  pick: Served<Bridge["local"]["pickRepositories"]>;
  enabled: Served<Bridge["local"]["enabledRepositories"]>;
  remove: Served<Bridge["local"]["removeRepository"]>;
  share: Served<Bridge["local"]["shareRepository"]>;
  workspaces: Served<Bridge["local"]["repositoryWorkspaces"]>;
  setWorkspace: Served<Bridge["local"]["setRepositoryWorkspace"]>;
  localWorkspaces: Served<Bridge["local"]["repositoryLocalWorkspaces"]>;
  /** Whether the repository saves to a Local workspace already. */
  hasLocalWorkspace: (path: string) => boolean;
  setLocalWorkspace: Served<Bridge["local"]["setRepositoryLocalWorkspace"]>;
  setLocalMembership: Served<Bridge["local"]["setRepositoryLocalMembership"]>;
  enable: (
    plan: EnablePlan,
    onLine: Lines,
    onProgress: (progress: EnableProgress) => void,
  ) => Promise<EnableResult>;
}

interface FirstRunService {
  suggest: Served<Bridge["local"]["suggestRepositories"]>;
  git: Served<Bridge["local"]["gitStatus"]>;
  installGit: Served<Bridge["local"]["installGit"]>;
  signIn: Bridge["local"]["harnessSignIn"];
}

interface LinearService {
  status: Served<Bridge["local"]["linear"]["status"]>;
  connect: Served<Bridge["local"]["linear"]["connect"]>;
  disconnect: Served<Bridge["local"]["linear"]["disconnect"]>;
}

interface IssuesService {
  sync: (force: boolean) => ReturnType<Bridge["issues"]["sync"]>;
}

interface SessionInvitesService {
  command: Served<Bridge["sessionInvites"]["command"]>;
}

interface TeammatesService {
  sessions: Bridge["teammates"]["sessions"];
  open: Served<Bridge["teammates"]["open"]>;
  memories: Served<Bridge["teammates"]["memories"]>;
}

interface TeammateJoinService {
  open: Served<Bridge["teammatesLive"]["open"]>;
  tail: Served<Bridge["teammatesLive"]["tail"]>;
  steer: Served<Bridge["teammatesLive"]["steer"]>;
  leave: Served<Bridge["teammatesLive"]["leave"]>;
}

interface WhyService {
  resolve: Served<Bridge["why"]["resolve"]>;
  open: Served<Bridge["why"]["open"]>;
  fork: Served<Bridge["why"]["fork"]>;
  forkSession: Served<Bridge["why"]["forkSession"]>;
}

interface RuntimeService {
  thisMachine: Served<Bridge["runtime"]["thisMachine"]>;
  status: Served<Bridge["runtime"]["status"]>;
  setAccepting: (accepting: boolean) => Promise<void>;
  setUpForMe: () => Promise<void>;
  setUp: Bridge["runtime"]["setUp"];
  harnesses: Served<Bridge["runtime"]["harnesses"]>;
  askAgain: Bridge["runtime"]["askAgain"];
  approvals: Served<Bridge["runtime"]["approvals"]>;
  revoke: Bridge["runtime"]["revoke"];
  setMode: Bridge["runtime"]["setMode"];
}

interface OutboxService {
  parked: Served<Bridge["outbox"]["parked"]>;
  sendAsMe: (owner: string) => ReturnType<Served<Bridge["outbox"]["sendAsMe"]>>;
  discard: (owner: string) => ReturnType<Served<Bridge["outbox"]["discard"]>>;
  refused: Served<Bridge["outbox"]["refused"]>;
  retryRefused: Served<Bridge["outbox"]["retryRefused"]>;
  discardRefused: Served<Bridge["outbox"]["discardRefused"]>;
}

interface TeamService {
  keys: Served<Bridge["team"]["keys"]>;
  createKey: Served<Bridge["team"]["createKey"]>;
  addKey: Served<Bridge["team"]["addKey"]>;
  useKey: Served<Bridge["team"]["useKey"]>;
  localTeam: {
    view: (fresh: boolean) => ReturnType<Served<Bridge["team"]["localTeam"]>>;
    create: Served<Bridge["team"]["createLocalTeam"]>;
    rename: Served<Bridge["team"]["renameLocalTeam"]>;
    use: Served<Bridge["team"]["useLocalTeam"]>;
    invite: Served<Bridge["team"]["inviteToLocalTeam"]>;
    invitations: Served<Bridge["team"]["localTeamInvitations"]>;
    revoke: Served<Bridge["team"]["revokeLocalTeamInvitation"]>;
    members: Served<Bridge["team"]["localTeamMembers"]>;
    invited: Served<Bridge["team"]["localTeamInvited"]>;
    accept: Served<Bridge["team"]["acceptLocalTeamInvitation"]>;
  };
}
