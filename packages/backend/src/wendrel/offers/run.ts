import type { WendrelCard, WendrelDispatch } from "@quillmere/schema/assistant.ts";
import type { RuntimeHarness } from "@quillmere/schema/events/runtimes.ts";
import { CLAUDE_MODELS, planReviewNote, planReviewOf } from "@quillmere/schema/models.ts";
import { permissionModeValue } from "@quillmere/schema/permission-modes.ts";
import type { IssueDetail } from "@quillmere/schema/procedures/issues.ts";
import type { RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";
import {
  repositoryIdentity,
  repositoryKey,
  sessionRepository,
} from "@quillmere/schema/repository.ts";
import { joinNames, plural } from "@quillmere/schema/words.ts";
import { HARNESSES, harnessById } from "@quillmere/session-runtime/harnesses.ts";
import { z } from "zod";
import type { Ask } from "../reads/read.ts";
import { tells } from "../reads/read.ts";
import { issueRef } from "../refs.ts";
import { type Asker, offer } from "./offer.ts";

/** A machine checks in every few seconds; after this long without a word it is away. */
const ONLINE_MS = 30_000;
const MOST_CHOICES = 5;

/** The person alone chooses how much the agent may do without asking: no field here says that. */
const Run = z.object({
  prompt: z.string().trim().min(1).max(20_000).describe("All that the agent is told."),
  issue: z.string().max(100).optional().describe("The ref of the issue that it works on."),
  repository: z.string().max(200).optional().describe('"owner/name", if the person named one.'),
  where: z.string().max(80).optional().describe('"cloud" or a machine, if the person named one.'),
  agent: z.string().max(40).optional().describe("claude-code, codex, … if the person named one."),
  model: z.string().max(100).optional().describe("Only if the person named one."),
  effort: z.string().max(40).optional().describe("Only if the person named one."),
  planFirst: z.boolean().optional().describe("False only if the person wants no plan first."),
});
type Run = z.output<typeof Run>;

type Problem = WendrelDispatch["problems"][number];

/** A choice, with why it cannot be what was asked for. */
interface Chosen<Value> {
  value: Value;
  reason?: string;
  problem?: string;
}

export const dispatchRun = offer({
  description:
    "Proposes to start a run of a coding agent. The person sees a card and may change every choice.",
  input: Run,
  make: async (ask, run, asker) => {
    const options = await ask("wendrel.dispatchOptions", undefined);
    const issue = run.issue ? await ask("issues.detail", { entityId: run.issue }) : undefined;
    const machine = machineFor(run, options.runtimes, asker);
    const repository = repositoryFor(run, machine.value, issue, options.repositories);
    const harness = harnessFor(run, machine.value);
    const offered = machine.value?.harnesses.find(({ id }) => id === harness.value);
    const model = modelFor(run, harness.value, offered);
    const warnings = await inFlight(ask, issue, repository.value);
    const problems = [
      ...problemIn("target", machine),
      ...problemIn("repository", repository),
      ...problemIn("harness", harness),
      ...problemIn("model", model),
    ];
    const dispatch: WendrelDispatch = {
      target: machine.value ? { kind: "runtime", runtimeId: machine.value.runtimeId } : null,
      repository: repository.value,
      ...(repository.reason && { repositoryReason: repository.reason }),
      ...(!repository.value && { repositoryChoices: likely(machine.value, options.repositories) }),
      noRepository: false,
      harness: harness.value,
      model: model.value?.id ?? null,
      effort: model.value?.efforts?.find(({ value }) => value === run.effort)?.value ?? null,
      planFirst: run.planFirst ?? true,
      problems,
      ...(warnings.length > 0 && { warnings }),
    };
    const card = cardOf(run, dispatch, machine.value, issue);
    return { input: { ...run, issueId: issue?.issue.entityId }, card: { ...card, dispatch } };
  },
});

function cardOf(
  { prompt }: Run,
  { repository, harness, model, planFirst }: WendrelDispatch,
  machine: RuntimeRow | undefined,
  detail: IssueDetail | undefined,
): WendrelCard {
  const agent = harnessById(harness)?.label ?? harness;
  const review = planReviewNote(agent, planReviewOf(harness, "machine"));
  const issue = detail?.issue;
  return {
    title: issue ? `Start ${agent} on ${issue.ref}` : `Start ${agent}`,
    fields: [
      ...(issue
        ? [{ label: "Issue", value: `${issue.ref} ${issue.title}`, ref: issueRef(issue) }]
        : []),
      { label: "Repository", value: repository ?? "Not chosen yet" },
      { label: "Agent", value: agent },
      { label: "Where", value: machine ? `On ${machine.name}` : "Not chosen yet" },
      { label: "Model", value: model ?? "Its default" },
      { label: "Mode", value: permissionModeValue(harness, null) },
      { label: "Plan review", value: planFirst ? review : "Off: the agent starts right away." },
    ],
    body: { label: "Prompt", text: prompt },
  };
}

/** The one that was named, else this one, else one that is there. */
function machineFor(
  { where }: Run,
  machines: readonly RuntimeRow[],
  { thisRuntimeId, now }: Asker,
): Chosen<RuntimeRow | undefined> {
  if (where && /^(the )?cloud$/i.test(where.trim())) {
    return { value: undefined, problem: "Cloud runs are not available here. Pick a machine." };
  }
  const named = where ? machines.find(({ name }) => tells(where, name)) : undefined;
  if (where && !named) {
    return { value: undefined, problem: `None of your machines is called ${where}.` };
  }
  const isOnline = ({ lastSeenAt }: RuntimeRow) => now - Date.parse(lastSeenAt ?? "") < ONLINE_MS;
  const ready = machines.filter(({ accepting }) => accepting);
  const value =
    named ??
    ready.find(({ runtimeId }) => runtimeId === thisRuntimeId) ??
    ready.find(isOnline) ??
    ready[0];
  if (!value) {
    return {
      value,
      problem: "None of your machines takes runs. Let this one take them in Settings.",
    };
  }
  return value.accepting ? { value } : { value, problem: `${value.name} is paused.` };
}

/** The one that was named, else where the issue was worked on last, else the machine's only one. */
function repositoryFor(
  { repository: named }: Run,
  machine: RuntimeRow | undefined,
  detail: IssueDetail | undefined,
  known: readonly string[],
): Chosen<string | null> {
  const checkouts = machine?.repositories ?? [];
  const has = (name: string) => checkouts.some((one) => repositoryKey(one) === repositoryKey(name));
  if (named) {
    const all = [...checkouts, ...known];
    const found =
      all.find((name) => repositoryKey(name) === repositoryKey(named)) ??
      all.find((name) => tells(named, name));
    if (!found) return { value: null, problem: `No repository here is called ${named}.` };
    if (!machine || has(found)) return { value: found };
    return { value: found, problem: `${found} is not checked out on ${machine.name}.` };
  }
  const worked = detail?.sessions.flatMap(
    ({ attributes }) => sessionRepository({ ...attributes })?.fullName ?? [],
  );
  const last = worked?.find(has);
  if (last) return { value: last, reason: `${detail?.issue.ref} was worked on in ${last} last.` };
  const [only, other] = checkouts;
  if (!only || other) return { value: null };
  return { value: only, reason: "The only repository that is checked out there." };
}

/** By last use, those that the machine has first. */
function likely(machine: RuntimeRow | undefined, known: readonly string[]): string[] {
  const checkouts = new Set(machine?.repositories.map(repositoryKey));
  const isThere = (name: string) => checkouts.has(repositoryKey(name));
  const names = machine ? known.filter(isThere) : known;
  return names.flatMap((name) => repositoryIdentity(name)?.fullName ?? []).slice(0, MOST_CHOICES);
}

/** The one that was named, else the first that can start on the machine. */
function harnessFor({ agent }: Run, machine: RuntimeRow | undefined): Chosen<string> {
  const stateOf = (id: string) => machine?.harnesses.find((harness) => harness.id === id);
  const named = agent && HARNESSES.find(({ id, label }) => id === agent || tells(agent, label))?.id;
  const ready = HARNESSES.find(({ id }) => problemOf(stateOf(id)) === undefined && stateOf(id));
  const value = named || (ready?.id ?? "claude-code");
  const problem = problemOf(stateOf(value));
  if (!problem || !machine) return { value };
  return { value, problem: `${harnessById(value)?.label} ${problem} ${machine.name}.` };
}

function problemOf(harness: RuntimeHarness | undefined): string | undefined {
  if (harness?.installed === false) return "is not installed on";
  if (harness?.signedIn === false) return "is not signed in on";
  return harness?.launchable === false ? "cannot be started on" : undefined;
}

function modelFor({ model: named }: Run, harness: string, offered: RuntimeHarness | undefined) {
  const own = harness === "claude-code" || harness === "quillmere" ? CLAUDE_MODELS : [];
  const models = offered?.models ?? own;
  const value = named
    ? models.find(({ id, label }) => id === named || tells(named, label))
    : undefined;
  const isMissing = named !== undefined && !value;
  const problem = `${harnessById(harness)?.label ?? harness} does not offer the model ${named} there.`;
  return { value, ...(isMissing && { problem }) };
}

/** Others who work on the same right now. */
async function inFlight(
  ask: Ask,
  detail: IssueDetail | undefined,
  repository: string | null,
): Promise<string[]> {
  const { sessions } = await ask("sessions.list", { limit: 200 });
  const live = sessions.filter((session) => session.live);
  const onIssue = live.filter(({ work }) => detail && work.primary?.ref === detail.issue.ref);
  const names = [...new Set(onIssue.map(({ humanName }) => humanName ?? "Somebody"))];
  const there = live.filter(
    ({ repo }) => repository && repositoryIdentity(repo)?.key === repositoryKey(repository),
  );
  return [
    ...(names.length > 0
      ? [
          `${joinNames(names)} already ${names.length > 1 ? "work" : "works"} on ${detail?.issue.ref}.`,
        ]
      : []),
    ...(there.length > 0 ? [`${plural(there.length, "session")} now in ${repository}.`] : []),
  ];
}

function problemIn(field: Problem["field"], { problem }: Chosen<unknown>): Problem[] {
  return problem ? [{ field, text: problem }] : [];
}
