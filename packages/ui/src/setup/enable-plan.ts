import type { EnablePlan } from "@quillmere/schema/bridge/repositories.ts";
import {
  asksLocalWorkspace,
  localWorkspacePlanField,
  localWorkspaceRow,
  subscriptionOffer,
} from "./choices.ts";
import type { FirstRunAnswers, FirstRunInputs, PickedRepository } from "./inputs.ts";
import { usable } from "./repository-lines.ts";

type PlannedRepository = EnablePlan["repositories"][number];

/** Where the sessions of a repository are to go, on Local or to a hosted workspace. */
export type SavingPlace = Pick<FirstRunInputs, "backend" | "localWorkspaces" | "hostedWorkspace">;

/** One repository as it is turned on, with its answers. */
export function repositoryPlan(
  repository: PickedRepository,
  answers: Pick<FirstRunAnswers, "share" | "workspace">,
  { backend, localWorkspaces: choices, hostedWorkspace }: SavingPlace,
): PlannedRepository {
  const { path, remote } = repository;
  if (backend === "hosted") return { path, share: null, workspace: hostedWorkspace };
  const share = answers.share[path] ? "yes" : "no";
  const entry = { path, share: remote ? share : null } as const;
  if (!asksLocalWorkspace(choices)) return entry;
  const chosen = answers.workspace[path] ?? localWorkspaceRow(repository, choices).initial;
  return { ...entry, ...localWorkspacePlanField(repository, chosen) };
}

type PlanInputs = SavingPlace & Pick<FirstRunInputs, "machineBackend" | "harnesses" | "localKey">;

/** What first run asks to turn on, out of all that the person answered. */
export function enablePlanOf(answers: FirstRunAnswers, inputs: PlanInputs): EnablePlan {
  const { backend, machineBackend, harnesses, localKey } = inputs;
  const isLocal = backend === "local";
  const isOffered = isLocal && subscriptionOffer(harnesses, localKey !== undefined) !== undefined;
  const subscription = answers.memory === "plan" ? "yes" : "no";
  const isMoving = machineBackend !== undefined && machineBackend !== backend;
  return {
    repositories: usable(answers.picked).map((row) => repositoryPlan(row, answers, inputs)),
    subscription: isOffered ? subscription : null,
    backend,
    history: answers.history || undefined,
    move: isMoving || undefined,
  };
}
