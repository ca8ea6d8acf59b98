import type { WendrelDispatch, WendrelDispatchEdit } from "@quillmere/schema/assistant.ts";
import type { HarnessModelOption } from "@quillmere/schema/events/runtimes.ts";
import { type PlanReview, planReviewNote, planReviewOf } from "@quillmere/schema/models.ts";
import { dispatchHarness } from "./dispatch-harnesses.ts";
import { type HarnessChoices, harnessChoices } from "./harness-choices.ts";
import { modelChoices } from "./model-choices.ts";
import { type RepositoryOption, repositoryNamed, repositoryOptions } from "./repository-options.ts";
import { type TargetFacts, type TargetOption, targetOptions } from "./targets.ts";

/** What the card of a proposed run says now. */
export interface DispatchChoices
  extends Pick<WendrelDispatch, "repository" | "noRepository" | "harness" | "model"> {
  /** "cloud", or a machine's runtime id; null while there is none. */
  targetKey: string | null;
  effort: string | null;
  /** The agent writes a plan first, which a person reviews. */
  planFirst: boolean;
  /** Null: the machine's mode for the repository. */
  permissionMode: string | null;
  prompt: string;
}

/** Where runs can go, as the assistant's host read it. */
export interface DispatchOptions extends Omit<TargetFacts, "cloud"> {
  /** None: no cloud. */
  cloudHarnesses: readonly string[];
  repositories: readonly string[];
  sampleRepositories?: readonly string[];
}

export interface DispatchCardView {
  targets: readonly TargetOption[];
  target?: TargetOption;
  harnesses: HarnessChoices;
  models: readonly HarnessModelOption[];
  model?: HarnessModelOption;
  repositories: readonly RepositoryOption[];
  repository?: RepositoryOption;
  /** Why the run cannot start yet. */
  blocked?: string;
  planReview: PlanReview;
  planNote: string;
}

export function initialChoices(proposal: WendrelDispatch, prompt: string): DispatchChoices {
  const { target, repository, noRepository, harness, model, effort, planFirst } = proposal;
  return {
    targetKey: target && (target.kind === "cloud" ? "cloud" : target.runtimeId),
    repository,
    noRepository,
    harness,
    model,
    effort,
    planFirst,
    permissionMode: proposal.permissionMode ?? null,
    prompt,
  };
}

export function dispatchCardView(
  choices: DispatchChoices,
  options: DispatchOptions,
  proposal?: WendrelDispatch,
): DispatchCardView {
  const { harness, repository } = choices;
  const { cloudHarnesses, sampleRepositories } = options;
  const targets = targetOptions({ ...options, cloud: cloudHarnesses.length > 0 });
  const target = targets.find(({ key }) => key === choices.targetKey);
  const models = modelChoices(target, harness);
  const repositories = repositoryOptions(
    repository ? [repository, ...options.repositories] : options.repositories,
    target,
    { likely: proposal?.repositoryChoices, samples: sampleRepositories },
  );
  const planReview = planReviewOf(harness, target?.kind === "cloud" ? "cloud" : "machine");
  const view = {
    targets,
    target,
    models,
    repositories,
    planReview,
    harnesses: harnessChoices(target, cloudHarnesses),
    model: models.find(({ id }) => id === choices.model),
    repository: repositoryNamed(repositories, repository ?? undefined),
    planNote: planReviewNote(nameOf(harness), planReview),
  };
  const blocked =
    placeBlock(target) ??
    (target &&
      (agentBlock(view, target, choices) ?? repositoryBlock(view, target, choices, options))) ??
    (choices.prompt.trim() === "" ? "Write what the agent should do." : undefined);
  return { ...view, blocked };
}

function placeBlock(target: TargetOption | undefined): string | undefined {
  if (!target) return "Pick where this runs.";
  return target.state === "ready" ? undefined : `${target.name} is ${target.state}.`;
}

function agentBlock(
  { harnesses, models, model }: DispatchCardView,
  target: TargetOption,
  choices: DispatchChoices,
): string | undefined {
  const name = nameOf(choices.harness);
  const found = harnesses.options.find(({ id }) => id === choices.harness);
  if (!found) {
    const where = target.kind === "cloud" ? "in the cloud here" : `on ${target.name}`;
    return `${name} cannot run ${where}. Pick another agent.`;
  }
  if (found.state !== "ready") {
    return found.detail ? found.detail.replace(/\.?$/, ".") : `${name} cannot run there.`;
  }
  const isUnknown = choices.model && models.length > 0 && !model;
  return isUnknown ? `${name} does not offer that model here. Pick another.` : undefined;
}

function repositoryBlock(
  { repository }: DispatchCardView,
  target: TargetOption,
  { noRepository }: DispatchChoices,
  { repositories }: DispatchOptions,
): string | undefined {
  const isCloud = target.kind === "cloud";
  if (!repository) return isCloud && noRepository ? undefined : "Pick a repository.";
  const { fullName, available } = repository;
  if (!available) return `${fullName} is not checked out on ${target.name}.`;
  const isConnected = repositories.some((name) => name.toLowerCase() === fullName.toLowerCase());
  return isCloud && !isConnected
    ? `${fullName} is not connected to this workspace, so the cloud cannot clone it.`
    : undefined;
}

/** Why a proposal cannot start, where nothing says what can run now. */
export function recordedBlock(proposal: WendrelDispatch): string | undefined {
  const { problems, target, repository, noRepository } = proposal;
  if (problems[0]) return problems[0].text;
  if (!target) return "Pick where this runs.";
  const isEmptyFolder = target.kind === "cloud" && noRepository;
  return repository || isEmptyFolder ? undefined : "Pick a repository.";
}

/** What the person changed; nothing when the run goes as proposed. */
export function dispatchEdits(
  proposal: WendrelDispatch,
  prompt: string,
  choices: DispatchChoices,
): WendrelDispatchEdit | undefined {
  const { targetKey: proposed, ...before } = initialChoices(proposal, prompt);
  const { targetKey, ...now } = choices;
  const edits: WendrelDispatchEdit = Object.fromEntries(
    Object.entries(now).filter(([field, value]) => value !== Reflect.get(before, field)),
  );
  if (targetKey && targetKey !== proposed) {
    edits.target =
      targetKey === "cloud" ? { kind: "cloud" } : { kind: "runtime", runtimeId: targetKey };
  }
  return Object.keys(edits).length > 0 ? edits : undefined;
}

const nameOf = (harness: string) => dispatchHarness(harness)?.name ?? harness;
