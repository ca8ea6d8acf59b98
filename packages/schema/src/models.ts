import type { HarnessEffort, HarnessModelOption } from "./events/runtimes.ts";

const EFFORT_LEVEL_LABEL = new Map([
  ["none", "None"],
  ["low", "Low"],
  ["medium", "Medium"],
  ["high", "High"],
  ["xhigh", "Extra high"],
  ["max", "Max"],
  ["default", "Default"],
]);

const ALL = ["low", "medium", "high", "xhigh", "max"];
const NO_XHIGH = ["low", "medium", "high", "max"];

/** Every Claude model that Claude Code and our own harness can run, newest first. */
export const CLAUDE_MODELS: readonly HarnessModelOption[] = [
  claudeModel("claude-opus-5-5", "Claude Opus 5.5", ALL, "medium"),
  claudeModel("claude-fable-5-1", "Claude Fable 5.1", ALL, "high"),
  claudeModel("claude-sonnet-5-5", "Claude Sonnet 5.5", ALL, "high"),
  claudeModel("claude-haiku-5-5", "Claude Haiku 5.5", ALL, "medium"),
  claudeModel("claude-opus-5", "Claude Opus 5", ALL, "high"),
  claudeModel("claude-fable-5", "Claude Fable 5", ALL, "high"),
  claudeModel("claude-sonnet-5", "Claude Sonnet 5", ALL, "high"),
  claudeModel("claude-opus-4-8", "Claude Opus 4.8", ALL, "high"),
  claudeModel("claude-opus-4-7", "Claude Opus 4.7", ALL, "high"),
  claudeModel("claude-opus-4-6", "Claude Opus 4.6", NO_XHIGH, "high"),
  claudeModel("claude-sonnet-4-6", "Claude Sonnet 4.6", NO_XHIGH, "high"),
  { id: "claude-haiku-4-5", label: "Claude Haiku 4.5" },
];

/** What people call a model; its id where it has no name here. */
export const modelLabel = (model: string): string =>
  CLAUDE_MODELS.find(({ id }) => id === model)?.label ?? model;

/** Gemini CLI's aliases: it picks the current model itself. */
export const GEMINI_MODELS: readonly HarnessModelOption[] = [
  { id: "auto", label: "Auto" },
  { id: "pro", label: "Pro" },
  { id: "flash", label: "Flash" },
  { id: "flash-lite", label: "Flash Lite" },
];

/** The harnesses whose plan mode we can hold them to. */
const PLAN_MODE_HARNESSES: readonly string[] = ["claude-code", "quillmere"];

/** Whether an agent is held to planning first, or only asked to. */
export type PlanReview = "enforced" | "asked";

/** US dollars for a million tokens. */
export interface ModelPrice {
  input: number;
  output: number;
  cacheRead: number;
  /** Input written to the prompt cache for 5 minutes, and for an hour. */
  cacheWrite5m: number;
  cacheWrite1h: number;
}

/** "-fast" stands for a model's fast mode. */
const MODEL_PRICES: ReadonlyMap<string, ModelPrice> = new Map([
  ["claude-fable-5-1", claude(10, 50, 0.025)],
  ["claude-opus-5-5", claude(4, 20, 0.05)],
  ["claude-opus-5-5-fast", claude(8, 40, 0.05)],
  ["claude-sonnet-5-5", claude(2, 10, 0.05)],
  ["claude-haiku-5-5", claude(0.1, 0.5)],
  ["claude-haiku-5-5-fast", claude(0.5, 2.5)],
  ["claude-fable-5", claude(10, 50)],
  ["claude-opus-5", claude(5, 25)],
  ["claude-opus-5-fast", claude(10, 50)],
  ["claude-opus-4-8", claude(5, 25)],
  ["claude-opus-4-8-fast", claude(10, 50)],
  ["claude-opus-4-7", claude(5, 25)],
  ["claude-opus-4-6", claude(5, 25)],
  ["claude-opus-4-5", claude(5, 25)],
  ["claude-sonnet-5", claude(2, 10)],
  ["claude-sonnet-4-6", claude(3, 15)],
  ["claude-sonnet-4-5", claude(3, 15)],
  ["claude-haiku-4-5", claude(1, 5)],
  ["claude-opus-4-1", claude(15, 75)],
  ["claude-opus-4", claude(15, 75)],
  ["claude-sonnet-4", claude(3, 15)],
  ["claude-3-5-haiku", claude(0.8, 4)],
]);

/** The price of a model, also when its id ends in its release date. */
export function modelPriceOf(model: string): ModelPrice | undefined {
  return MODEL_PRICES.get(model.replace(/-\d{8}$/, ""));
}

/** The cache rates follow from the list price of the input. */
export function claude(input: number, output: number, readMultiplier = 0.1): ModelPrice {
  return {
    input,
    output,
    cacheRead: sixPlaces(input * readMultiplier),
    cacheWrite5m: sixPlaces(input * 1.25),
    cacheWrite1h: sixPlaces(input * 2),
  };
}

export function effortLevels(values: readonly string[]): HarnessEffort[] {
  return values.map((value) => ({ value, label: EFFORT_LEVEL_LABEL.get(value) ?? value }));
}

export function planReviewOf(harness: string, place: "machine" | "cloud"): PlanReview {
  return place === "machine" && PLAN_MODE_HARNESSES.includes(harness) ? "enforced" : "asked";
}

export function planReviewNote(harnessName: string, review: PlanReview): string {
  return review === "enforced"
    ? `${harnessName} starts in plan mode and changes nothing until you approve.`
    : `${harnessName} has no plan mode Quillmere can hold it to here. Its first turn is asked to write a plan and stop, but nothing enforces that.`;
}

function claudeModel(
  id: string,
  label: string,
  efforts: readonly string[],
  defaultEffort: string,
): HarnessModelOption {
  return { id, label, efforts: effortLevels(efforts), defaultEffort };
}

function sixPlaces(value: number): number {
  return Math.round(value * 1_000_000) / 1_000_000;
}
