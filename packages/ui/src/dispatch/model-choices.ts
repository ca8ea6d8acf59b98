import type { HarnessModelOption } from "@quillmere/schema/events/runtimes.ts";
import { dispatchHarness } from "./dispatch-harnesses.ts";
import type { TargetOption } from "./targets.ts";

/** The models that a harness offers at a place. The cloud takes no effort level. */
export function modelChoices(
  target: TargetOption | undefined,
  harnessId: string | undefined,
): readonly HarnessModelOption[] {
  if (!target || !harnessId) return [];
  const known = dispatchHarness(harnessId)?.models ?? [];
  if (target.kind === "cloud") return known.map(({ id, label }) => ({ id, label }));
  const reported = target.runtime?.harnesses.find(({ id }) => id === harnessId)?.models ?? [];
  return reported.length > 0 ? reported : known;
}

/** What a choice sends. Whatever the place does not offer is left to the harness. */
export function modelPick(
  models: readonly HarnessModelOption[],
  modelId: string | undefined,
  effort: string | undefined,
): { model?: string; effort?: string } {
  const model = models.find(({ id }) => id === modelId);
  if (!model) return {};
  const level = model.efforts?.find(({ value }) => value === effort);
  if (!level) return { model: model.id };
  return level.model ? { model: level.model } : { model: model.id, effort: level.value };
}
