import type { EnablePlan } from "@quillmere/schema/bridge/repositories.ts";
import {
  asksLocalWorkspace,
  type LocalWorkspaceChoices,
  localWorkspacePlanField,
  localWorkspaceRow,
  subscriptionOffer,
} from "./choices.ts";
import type { FirstRunAnswers, FirstRunInputs, PickedRepository } from "./inputs.ts";
import { usable } from "./repository-lines.ts";

type PlannedRepository = EnablePlan["repositories"][number];

/** One repository as it is turned on for Local, with its answers. */
export function localRepositoryPlan(
  repository: PickedRepository,
  answers: Pick<FirstRunAnswers, "share" | "workspace">,
  choices: LocalWorkspaceChoices | undefined,
): PlannedRepository {
  const { path, remote } = repository;
  const share = answers.share[path] ? "yes" : "no";
  const entry = { path, share: remote ? share : null } as const;
  if (!asksLocalWorkspace(choices)) return entry;
  const chosen = answers.workspace[path] ?? localWorkspaceRow(repository, choices).initial;
  return { ...entry, ...localWorkspacePlanField(repository, chosen) };
}

type PlanInputs = Pick<
  FirstRunInputs,
  "backend" | "machineBackend" | "harnesses" | "localKey" | "localWorkspaces" | "hostedWorkspace"
>;

/** What first run asks to turn on, out of all that the person answered. */
export function enablePlanOf(answers: FirstRunAnswers, inputs: PlanInputs): EnablePlan {
  const { backend, machineBackend, harnesses, localKey, localWorkspaces, hostedWorkspace } = inputs;
  const isLocal = backend === "local";
  const isOffered = isLocal && subscriptionOffer(harnesses, localKey !== undefined) !== undefined;
  const subscription = answers.memory === "plan" ? "yes" : "no";
  const isMoving = machineBackend !== undefined && machineBackend !== backend;
  return {
    repositories: usable(answers.picked).map((repository) =>
      isLocal
        ? localRepositoryPlan(repository, answers, localWorkspaces)
        : { path: repository.path, share: null, workspace: hostedWorkspace },
    ),
    subscription: isOffered ? subscription : null,
    backend,
    history: answers.history || undefined,
    move: isMoving || undefined,
  };
}
