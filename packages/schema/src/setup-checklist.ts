import { LOCAL_TEAMS_GUIDE_URL, WORKSPACE_SETUP_GUIDE_URL } from "./docs-site.ts";
import { SetupStepKey } from "./events/workspace.ts";
import { plural } from "./words.ts";

export const SETUP_GUIDE_LABEL = "Team setup guide";

/** The documentation repeats these titles word for word. */
const SETUP_STEP_TITLES: Record<SetupStepKey, string> = {
  name: "Name your team",
  invite: "Invite people",
  joined: "People joined",
  repository: "Repository on",
  code: "Connect GitHub",
  tracker: "Connect Linear",
};

const HOSTED_ONLY_STEPS: ReadonlySet<SetupStepKey> = new Set(["code", "tracker"]);

/** The steps that hold setup open until they are done or skipped. */
const REQUIRED_STEPS: ReadonlySet<SetupStepKey> = new Set(["name", "repository"]);

export const SKIPPABLE_STEPS: ReadonlySet<SetupStepKey> = new Set([
  "invite",
  "joined",
  "repository",
  "code",
  "tracker",
]);

/** These complete away from the checklist: a teammate joins, the tool starts saving. */
const WATCHED_STEPS: ReadonlySet<SetupStepKey> = new Set(["joined", "repository"]);

const NO_INVITES = "Invitations need sign-in, which is not set up here";

/**
 * Where a Local team's key stands. "waiting": a teammate's computer sends it. "by_hand": a
 * repository names a key that a person has to hand over.
 */
export type TeamKeyState = "held" | "waiting" | "by_hand" | "none";

/** Another service that the workspace can connect to. */
interface ServiceState {
  available: boolean;
  unavailableReason: string | null;
}

/** The facts that the checklist is derived from, each time it is shown. */
export interface SetupStatus {
  backend: "local" | "hosted";
  workspaceId: string | null;
  /** The steps that a person skipped. */
  skipped: string[];
  /** When a person said that setup is done. */
  finishedAt: string | null;
  cliSignedInAt: string | null;
  sessions: { count: number; firstAt: string | null };
  /** Set when the person's sessions are kept on their laptop. */
  localDeviceAt: string | null;
  cloudSessionAt: string | null;
  /** `chosen`: a person picked the name. */
  workspace: { name: string; chosen: boolean } | null;
  /** `members` counts the reader; `invitations` is null when they may not see them. */
  team: { admin: boolean; members: number; invitations: number | null } | null;
  invitesEnabled: boolean;
  /** The names of the repositories that save to this workspace. */
  repositories: string[] | null;
  github: (ServiceState & { connectedRepositories: number; installations: string[] }) | null;
  linear: (ServiceState & { connected: boolean; account: string | null }) | null;
  agents: number;
  teamKey: TeamKeyState | null;
}

interface StepState {
  state: "open" | "done" | "unavailable";
  detail: string;
}

export interface SetupStep extends StepState {
  key: SetupStepKey;
  title: string;
  optional: boolean;
  skipped: boolean;
}

export interface SetupChecklistView {
  backend: SetupStatus["backend"];
  steps: SetupStep[];
  /** No required step is left. Only a person's word makes setup `finished`. */
  complete: boolean;
  finished: boolean;
  doneCount: number;
  availableCount: number;
  requiredLeft: number;
  /** The step to go on with. */
  resume: SetupStepKey | null;
  teamKey: { state: TeamKeyState; line: string } | null;
  guideUrl: string;
}

/** Every step open, nothing claimed. */
export function emptySetupStatus(backend: SetupStatus["backend"]): SetupStatus {
  return {
    backend,
    workspaceId: null,
    skipped: [],
    finishedAt: null,
    cliSignedInAt: null,
    sessions: { count: 0, firstAt: null },
    localDeviceAt: null,
    cloudSessionAt: null,
    workspace: null,
    team: null,
    invitesEnabled: backend === "local",
    repositories: null,
    github: null,
    linear: null,
    agents: 0,
    teamKey: null,
  };
}

/** `deferred`: the steps that this person put off until later on this computer. */
export function deriveSetupChecklist(
  status: SetupStatus,
  deferred: ReadonlySet<SetupStepKey> = new Set(),
): SetupChecklistView {
  const { backend, teamKey } = status;
  const skipped = skippedSteps(status);
  const steps = setupStepsFor(backend).map((key) => setupStep(key, status, skipped.has(key)));
  const openSteps = steps.filter((step) => step.state === "open" && !step.skipped);
  const requiredLeft = openSteps.filter((step) => !step.optional).length;
  return {
    backend,
    steps,
    complete: requiredLeft === 0,
    finished: status.finishedAt !== null,
    doneCount: steps.filter((step) => step.state === "done").length,
    availableCount: steps.filter((step) => step.state !== "unavailable").length,
    requiredLeft,
    resume: openSteps.find((step) => !deferred.has(step.key))?.key ?? null,
    teamKey: backend === "local" && teamKey ? { state: teamKey, line: teamKeyLine(teamKey) } : null,
    guideUrl: setupGuideUrl(backend),
  };
}

export function setupStepsFor(backend: SetupStatus["backend"]): SetupStepKey[] {
  return SetupStepKey.options.filter((key) => backend === "hosted" || !HOSTED_ONLY_STEPS.has(key));
}

/** Whether the checklist is worth showing. */
export function setupHasOpenSteps(view: SetupChecklistView): boolean {
  return view.steps.some((step) => step.state === "open" && !step.skipped);
}

/** Whether an open checklist has to keep reading its facts. */
export function setupIsWatching(view: SetupChecklistView): boolean {
  return view.steps.some(
    (step) => step.state === "open" && !step.skipped && WATCHED_STEPS.has(step.key),
  );
}

export function setupSummaryLine(view: SetupChecklistView): string {
  return view.finished ? "Finished" : `${view.doneCount} of ${view.availableCount} done`;
}

export function setupGuideUrl(backend: SetupStatus["backend"]): string {
  return backend === "local" ? LOCAL_TEAMS_GUIDE_URL : WORKSPACE_SETUP_GUIDE_URL;
}

export function teamKeyLine(state: TeamKeyState): string {
  switch (state) {
    case "held":
      return "The team key is on this Mac.";
    case "waiting":
      return "Waiting for a teammate's computer to send the team key. It arrives by itself.";
    case "by_hand":
      return "A repository names a team key that is not on this Mac. Add it on People.";
    case "none":
      return "No team key yet. It is made on the first share, by itself.";
  }
}

/** One state for a team from its repositories' states: a key held anywhere is here. */
export function teamKeyStateOf(states: readonly TeamKeyState[]): TeamKeyState | null {
  if (states.length === 0) return null;
  const telling: TeamKeyState[] = ["held", "by_hand", "waiting"];
  return telling.find((state) => states.includes(state)) ?? "none";
}

/** Whoever invites nobody waits for nobody to join. */
function skippedSteps(status: SetupStatus): Set<string> {
  const skippable: ReadonlySet<string> = SKIPPABLE_STEPS;
  const skipped = new Set(status.skipped.filter((key) => skippable.has(key)));
  if (skipped.has("invite")) skipped.add("joined");
  return skipped;
}

/** A skip shows only while the step is open: a fact that comes later still counts. */
function setupStep(key: SetupStepKey, status: SetupStatus, isSkipped: boolean): SetupStep {
  const { state, detail } = STEP_RULES[key](status);
  const skipped = isSkipped && state === "open";
  return {
    key,
    title: SETUP_STEP_TITLES[key],
    optional: !REQUIRED_STEPS.has(key),
    state,
    detail: skipped ? skippedDetail(key, status.backend) : detail,
    skipped,
  };
}

function skippedDetail(key: SetupStepKey, backend: SetupStatus["backend"]): string {
  if (key === "invite" || key === "joined") return "Just you for now";
  return key === "repository" && backend === "hosted" ? "Kept on your laptop" : "Not used here";
}

const STEP_RULES: Record<SetupStepKey, (status: SetupStatus) => StepState> = {
  name: nameStep,
  invite: inviteStep,
  joined: joinedStep,
  repository: repositoryStep,
  code: codeStep,
  tracker: trackerStep,
};

function nameStep({ workspace }: SetupStatus): StepState {
  return workspace?.chosen ? done(workspace.name) : open("How your team will recognize it");
}

function inviteStep({ invitesEnabled, team }: SetupStatus): StepState {
  if (!invitesEnabled) return unavailable(NO_INVITES);
  if (team && team.members > 1) return done(plural(team.members, "member"));
  const invitations = team?.invitations ?? 0;
  if (invitations > 0) return done(`${plural(invitations, "invitation")} waiting`);
  return open("Only you so far");
}

function joinedStep({ invitesEnabled, team }: SetupStatus): StepState {
  if (!invitesEnabled) return unavailable(NO_INVITES);
  if (team && team.members > 1) {
    return done(`${plural(team.members - 1, "teammate has", "teammates have")} joined`);
  }
  const invitations = team?.invitations ?? 0;
  if (invitations > 0) return open(`Waiting on ${plural(invitations, "invitation")}`);
  return open("Nobody else yet");
}

function repositoryStep(status: SetupStatus): StepState {
  const [first, ...others] = status.repositories ?? [];
  if (first !== undefined) {
    return done(others.length === 0 ? first : `${first} and ${others.length} more`);
  }
  if (status.backend === "local") return open("Choose a repository for this team");
  if (status.sessions.count > 0) return done(`${plural(status.sessions.count, "session")} in`);
  if (status.localDeviceAt) return done("Kept on your laptop");
  return status.cliSignedInAt || status.agents > 0
    ? open("The CLI is signed in. Turn on saving in a repository")
    : open("Install the CLI, then turn on saving");
}

function codeStep({ github }: SetupStatus): StepState {
  if (github && github.connectedRepositories > 0) {
    return done(`${plural(github.connectedRepositories, "repository", "repositories")} connected`);
  }
  const installation = github?.installations[0];
  if (installation !== undefined) return done(`Installed on ${installation}`);
  if (github?.available === false) {
    return unavailable(github.unavailableReason ?? "GitHub is not set up here yet");
  }
  return open("For agents that run in the cloud");
}

function trackerStep({ linear }: SetupStatus): StepState {
  if (linear?.connected) return done(linear.account ? `Syncing ${linear.account}` : "Connected");
  if (linear?.available === false) {
    return unavailable(linear.unavailableReason ?? "Linear is not set up here yet");
  }
  return open("Bring your issues in");
}

function open(detail: string): StepState {
  return { state: "open", detail };
}

function done(detail: string): StepState {
  return { state: "done", detail };
}

function unavailable(detail: string): StepState {
  return { state: "unavailable", detail };
}
