import type { MemorySpend } from "@quillmere/schema/procedures/model-keys.ts";
import { dailyLimitUsd, type Moment, spentThisMonthUsd, spentTodayUsd } from "./spend.ts";

/** What notes cost, and whether more may be written today. */
export function noteSpend(moment: Moment) {
  const todayUsd = spentTodayUsd(moment, "notes");
  const limitUsd = dailyLimitUsd(moment);
  const monthUsd = spentThisMonthUsd(moment, "notes");
  return { todayUsd, monthUsd, limitUsd, paused: todayUsd >= limitUsd } satisfies Omit<
    MemorySpend,
    "billed"
  >;
}
