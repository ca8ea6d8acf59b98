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
  const stored = attempt(() => localStorage.getItem(STEP), null);
  return STEPS.find((step) => step === stored);
};

export const isFirstRunDone = (): boolean =>
  attempt(() => localStorage.getItem(DONE) !== null, false);

/** Whether the window is to open first run by itself. */
export const needsFirstRun = ({ ready }: Pick<ShellState, "ready">): boolean =>
  attempt(() => {
    if (localStorage.getItem(DONE) !== null) return false;
    return storedStep() !== undefined || localStorage.getItem(LOCAL_PENDING) === "1" || !ready;
  }, false);

/** Where first run goes on. */
export function openingStep({ backend }: Pick<ShellState, "backend">): FirstRunStep {
  const step = storedStep();
  if (step) return step;
  const isPending = attempt(() => localStorage.getItem(LOCAL_PENDING), null) === "1";
  if (backend !== "local" || !isPending) return "welcome";
  attempt(() => localStorage.removeItem(LOCAL_PENDING), undefined);
  return "local-setup";
}

export const keepStep = (step: FirstRunStep): void =>
  attempt(() => localStorage.setItem(STEP, step), undefined);

export const readAnswers = (): FirstRunAnswers =>
  Answers.safeParse(readStoredJson(localStorage, ANSWERS)).data ?? FIRST_ANSWERS;

export const keepAnswers = (answers: FirstRunAnswers): void =>
  writeStoredJson(localStorage, ANSWERS, answers);

export const markFirstRunDone = (now: number): void =>
  attempt(() => {
    localStorage.setItem(DONE, new Date(now).toISOString());
    localStorage.removeItem(STEP);
    localStorage.removeItem(ANSWERS);
  }, undefined);
