import type { ModelUse } from "@quillmere/schema/procedures/machine/notes.ts";
import type { ReadContext } from "../read-context.ts";
import { settingOf } from "../read-models/settings.ts";
import { fromPayingStores } from "./computer-stores.ts";

/** For hundreds of sessions a day, until the person says otherwise. */
const USUAL_LIMIT_USD = 2;
const PICO = 1e12;

export type Moment = Pick<ReadContext, "sql" | "now" | "workspace">;

/** What models cost for one purpose today, by the clock on the wall. */
export function spentTodayUsd(moment: Moment, purpose: ModelUse["purpose"]): number {
  return spentSince(moment, purpose, dayOf(moment).getTime());
}

export function spentThisMonthUsd(moment: Moment, purpose: ModelUse["purpose"]): number {
  const month = dayOf(moment);
  month.setDate(1);
  return spentSince(moment, purpose, month.getTime());
}

/** What the person lets each purpose cost in a day, as they said last. */
export function dailyLimitUsd(moment: Moment): number {
  const set = fromPayingStores(moment, (sql) => settingOf<number>(sql, "notes-daily-limit") ?? []);
  const [last] = set.flat().sort((one, other) => (one.setAt < other.setAt ? 1 : -1));
  return last?.value ?? USUAL_LIMIT_USD;
}

function dayOf({ now }: Moment): Date {
  const day = new Date(now);
  day.setHours(0, 0, 0, 0);
  return day;
}

function spentSince(moment: Moment, purpose: string, since: number): number {
  const spent = fromPayingStores(moment, (sql) => {
    const row = sql.get<{ pico: number | null }>`
      SELECT sum(cost_pico_usd) AS pico FROM model_uses
      WHERE purpose = ${purpose} AND used_at >= ${since}`;
    return row?.pico ?? 0;
  });
  return spent.reduce((sum, pico) => sum + pico, 0) / PICO;
}
