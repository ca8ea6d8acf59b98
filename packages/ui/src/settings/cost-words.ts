import type { ModelUsageRow } from "@quillmere/schema/procedures/costs.ts";

const MONTH = new Intl.DateTimeFormat("en", { month: "long", year: "numeric", timeZone: "UTC" });
const WHOLE = new Intl.NumberFormat("en");

/** "March 2026" of "2026-03"; what is no month stays as it is. */
export function monthLabel(month: string): string {
  const at = Date.parse(`${month}-01T00:00:00Z`);
  return Number.isNaN(at) ? month : MONTH.format(at);
}

/** Less than a dollar has a third digit, so that small amounts do not all read "$0.00". */
export function dollars(usd: number | null | undefined): string {
  if (usd === undefined || usd === null) return "unknown";
  return `$${usd.toFixed(usd > 0 && usd < 1 ? 3 : 2)}`;
}

export function tokenCount(count: number): string {
  if (count >= 1e9) return `${(count / 1e9).toFixed(2)}B`;
  if (count >= 1e6) return `${(count / 1e6).toFixed(2)}M`;
  return count >= 1e4 ? `${(count / 1e3).toFixed(1)}K` : WHOLE.format(count);
}

export const wholeNumber = (count: number): string => WHOLE.format(count);

/** How much of a cap is spent; undefined where nobody can say. */
export const shareOfCap = (spent: number | undefined, cap: number | null): number | undefined =>
  spent !== undefined && cap ? spent / cap : undefined;

export function capTone(share: number | undefined): "wait" | "fail" | undefined {
  if (share === undefined || share < 0.8) return undefined;
  return share < 1 ? "wait" : "fail";
}

export const unpricedSentence = (calls: number): string =>
  calls === 1
    ? "1 call used a model with no listed price and counts against the budget at the highest listed rate."
    : `${calls} calls used a model with no listed price and count against the budget at the highest listed rate.`;

export const modelName = ({ provider, model }: ModelUsageRow): string =>
  model ?? `${provider}, model not named`;
