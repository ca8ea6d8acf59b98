import type { WendrelCard, WendrelDispatch } from "@quillmere/schema/assistant.ts";
import { planReviewNote, planReviewOf } from "@quillmere/schema/models.ts";
import { permissionModeValue } from "@quillmere/schema/permission-modes.ts";
import type { IssueDetail } from "@quillmere/schema/procedures/issues.ts";
import type { RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { repositoryIdentity, repositoryKey } from "@quillmere/schema/repository.ts";
import { joinNames } from "@quillmere/schema/words.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";
import { z } from "zod";
import type { Ask } from "../reads/read.ts";
import { issueRef } from "../refs.ts";
import { offer } from "./offer.ts";
import {
  type Chosen,
  harnessFor,
  likelyRepositories,
  machineFor,
  modelFor,
  repositoryFor,
} from "./run-choices.ts";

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
    const model = modelFor(run, harness.value, machine.value);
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
      ...(!repository.value && {
        repositoryChoices: likelyRepositories(machine.value, options.repositories),
      }),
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

/** Who works on the same right now. */
async function inFlight(
  ask: Ask,
  detail: IssueDetail | undefined,
  repository: string | null,
): Promise<string[]> {
  const { principalId: me } = await ask("principals.me", undefined);
  const { sessions } = await ask("sessions.list", { limit: 200 });
  const live = sessions.filter((session) => session.live);
  const isOnIssue = ({ work }: SessionRow) => detail && work.primary?.ref === detail.issue.ref;
  const isThere = ({ repo }: SessionRow) =>
    repository && repositoryIdentity(repo)?.key === repositoryKey(repository);
  const onIssue = live.filter(isOnIssue);
  const beside = live.filter((session) => isThere(session) && !isOnIssue(session));
  return [
    ...(onIssue.length > 0 ? [`${whoWorks(onIssue, me)} on ${detail?.issue.ref} already.`] : []),
    ...(beside.length > 0 ? [`${whoWorks(beside, me)} in ${repository} now.`] : []),
  ];
}

/** "You work", "Priya Nair works", "You and Priya Nair work". */
function whoWorks(sessions: readonly SessionRow[], me: string): string {
  const isMine = ({ participants }: SessionRow) => participants[0]?.principalId === me;
  const names = sessions.map((session) =>
    isMine(session) ? "You" : (session.humanName ?? "Somebody"),
  );
  const each = [...new Set(names)].sort((one) => (one === "You" ? -1 : 1));
  return `${joinNames(each)} ${each.length > 1 || each[0] === "You" ? "work" : "works"}`;
}

function problemIn(field: Problem["field"], { problem }: Chosen<unknown>): Problem[] {
  return problem ? [{ field, text: problem }] : [];
}
