import type { MemorySpend } from "@quillmere/schema/procedures/model-keys.ts";
import type { ReadContext } from "../context.ts";
import { settingOf } from "../read-models/settings.ts";

/** For hundreds of sessions a day, until the person says otherwise. */
const USUAL_LIMIT_USD = 2;
const PICO = 1e12;

/** What notes cost today and this month, by the clock on the wall, and whether more may be written. */
export function noteSpend({ sql, now }: Pick<ReadContext, "sql" | "now">) {
  const day = new Date(now);
  day.setHours(0, 0, 0, 0);
  const month = new Date(day);
  month.setDate(1);
  const since = (start: Date) => {
    const spent = sql.get<{ pico: number | null }>`
      SELECT sum(cost_pico_usd) AS pico FROM model_uses
      WHERE purpose = 'notes' AND used_at >= ${start.getTime()}`;
    return (spent?.pico ?? 0) / PICO;
  };
  const limitUsd = settingOf<number>(sql, "notes-daily-limit")?.value ?? USUAL_LIMIT_USD;
  const todayUsd = since(day);
  return {
    todayUsd,
    monthUsd: since(month),
    limitUsd,
    paused: todayUsd >= limitUsd,
  } satisfies Omit<MemorySpend, "billed">;
}
