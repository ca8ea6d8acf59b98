import type { ModelUse } from "@quillmere/schema/procedures/machine/notes.ts";
import type { ReadContext } from "../read-context.ts";
import { settingOf } from "../read-models/settings.ts";

/** For hundreds of sessions a day, until the person says otherwise. */
const USUAL_LIMIT_USD = 2;
const PICO = 1e12;

type Moment = Pick<ReadContext, "sql" | "now">;

/** What models cost for one purpose today, by the clock on the wall. */
export function spentTodayUsd(moment: Moment, purpose: ModelUse["purpose"]): number {
  return spentSince(moment, purpose, dayOf(moment).getTime());
}

export function spentThisMonthUsd(moment: Moment, purpose: ModelUse["purpose"]): number {
  const month = dayOf(moment);
  month.setDate(1);
  return spentSince(moment, purpose, month.getTime());
}

/** What the person lets each purpose cost in a day. */
export function dailyLimitUsd({ sql }: Moment): number {
  return settingOf<number>(sql, "notes-daily-limit")?.value ?? USUAL_LIMIT_USD;
}

function dayOf({ now }: Moment): Date {
  const day = new Date(now);
  day.setHours(0, 0, 0, 0);
  return day;
}

function spentSince({ sql }: Moment, purpose: string, since: number): number {
  const spent = sql.get<{ pico: number | null }>`
    SELECT sum(cost_pico_usd) AS pico FROM model_uses
    WHERE purpose = ${purpose} AND used_at >= ${since}`;
  return (spent?.pico ?? 0) / PICO;
}
