import { isAbsolute } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { EnablePlan } from "@quillmere/schema/bridge/repositories.ts";
import type { EnableResult } from "../../../shared/bridge.ts";

/** A plan that a window sent, or nothing when any part of it is not acceptable. */
export function parsePlan(input: unknown): EnablePlan | undefined {
  const plan = EnablePlan.safeParse(input).data;
  return plan?.repositories.every(({ path }) => isAbsolute(path)) ? plan : undefined;
}

/**
 * Gives the Local team in view to each repository that has no workspace yet. One that saves to a
 * workspace already would be moved there, with its last 30 days.
 */
export function withLocalWorkspace(
  plan: EnablePlan,
  team: string | null,
  hasWorkspace: (path: string) => boolean,
): EnablePlan {
  if (team === null || plan.backend === "hosted") return plan;
  const repositories = plan.repositories.map((repository) =>
    repository.workspace || hasWorkspace(repository.path)
      ? repository
      : { ...repository, workspace: team },
  );
  return { ...plan, repositories };
}

/** Runs plans one after the other. The same plan again gets the answer of the run that it has. */
export class EnableRuns {
  readonly #runs = new Set<{ plan: EnablePlan; answer: Promise<EnableResult> }>();

  add(plan: EnablePlan, start: () => Promise<EnableResult>): Promise<EnableResult> {
    const runs = [...this.#runs];
    const same = runs.find((run) => isDeepStrictEqual(run.plan, plan));
    if (same) return same.answer;
    const before = runs.at(-1)?.answer;
    const answer = before ? before.then(start, start) : start();
    const run = { plan, answer: answer.finally(() => this.#runs.delete(run)) };
    this.#runs.add(run);
    return run.answer;
  }
}
