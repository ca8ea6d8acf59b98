import type { MemorySpend } from "@quillmere/schema/procedures/model-keys.ts";
import type { ReadContext } from "../read-context.ts";
import { dailyLimitUsd, spentThisMonthUsd, spentTodayUsd } from "./spend.ts";

/** What notes cost, and whether more may be written today. */
export function noteSpend(moment: Pick<ReadContext, "sql" | "now">) {
  const todayUsd = spentTodayUsd(moment, "notes");
  const limitUsd = dailyLimitUsd(moment);
  const monthUsd = spentThisMonthUsd(moment, "notes");
  return { todayUsd, monthUsd, limitUsd, paused: todayUsd >= limitUsd } satisfies Omit<
    MemorySpend,
    "billed"
  >;
}
