import { keptStorage } from "@quillmere/ui/live/kept-storage.ts";
import { readStoredJson, writeStoredJson } from "@quillmere/ui/live/stored-json.ts";
import { FIRST_ANSWERS, type FirstRunAnswers } from "@quillmere/ui/setup/inputs.ts";
import { type FirstRunStep, STEPS } from "@quillmere/ui/setup/steps.ts";
import { z } from "zod";
import type { ShellState } from "../../../shared/shell-state.ts";

/** When it was finished. */
const DONE = "quillmere.desktop.firstRun.v1";
const STEP = "quillmere.desktop.firstRun.step.v1";
const ANSWERS = "quillmere.desktop.firstRun.answers.v1";
/** "1" where an earlier version was setting up Local. */
const LOCAL_PENDING = "quillmere.desktop.firstRun.localPending.v1";

const PickedRepository = z.object({
  path: z.string(),
  name: z.string(),
  remote: z.boolean(),
  error: z.string().nullable(),
  localWorkspace: z.string().optional(),
  localWorkspaceName: z.string().optional(),
  sessions: z.number().optional(),
  lastUsedAt: z.number().optional(),
});

const Answers: z.ZodType<FirstRunAnswers> = z.object({
  picked: z.array(PickedRepository),
  share: z.record(z.string(), z.boolean()),
  workspace: z.record(z.string(), z.string()),
  memory: z.enum(["plan", "key", "later"]),
  history: z.boolean(),
  runHere: z.boolean(),
  outcome: z.object({ repositories: z.array(z.string()), imported: z.number() }),
});

/** A store that refuses keeps nothing: first run then works for as long as the window is open. */
const attempt = <Value>(act: () => Value, otherwise: Value): Value => {
  try {
    return act();
  } catch {
    return otherwise;
  }
};

const storedStep = (): FirstRunStep | undefined => {
  const stored = attempt(() => keptStorage.getItem(STEP), null);
  return STEPS.find((step) => step === stored);
};

export const isFirstRunDone = (): boolean =>
  attempt(() => keptStorage.getItem(DONE) !== null, false);

/** Whether the window is to open first run by itself. */
export const needsFirstRun = ({ ready }: Pick<ShellState, "ready">): boolean =>
  attempt(() => {
    if (keptStorage.getItem(DONE) !== null) return false;
    return storedStep() !== undefined || keptStorage.getItem(LOCAL_PENDING) === "1" || !ready;
  }, false);

/** Where first run goes on. */
export function openingStep({ backend }: Pick<ShellState, "backend">): FirstRunStep {
  const step = storedStep();
  if (step) return step;
  const isPending = attempt(() => keptStorage.getItem(LOCAL_PENDING), null) === "1";
  if (backend !== "local" || !isPending) return "welcome";
  attempt(() => keptStorage.removeItem(LOCAL_PENDING), undefined);
  return "local-setup";
}

export const keepStep = (step: FirstRunStep): void =>
  attempt(() => keptStorage.setItem(STEP, step), undefined);

export const readAnswers = (): FirstRunAnswers =>
  Answers.safeParse(readStoredJson(keptStorage, ANSWERS)).data ?? FIRST_ANSWERS;

export const keepAnswers = (answers: FirstRunAnswers): void =>
  writeStoredJson(keptStorage, ANSWERS, answers);

export const markFirstRunDone = (now: number): void =>
  attempt(() => {
    keptStorage.setItem(DONE, new Date(now).toISOString());
    keptStorage.removeItem(STEP);
    keptStorage.removeItem(ANSWERS);
  }, undefined);
