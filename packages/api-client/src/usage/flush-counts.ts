import { appendFileSync, readFileSync, renameSync, rmSync } from "node:fs";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { UsageDailyPing } from "@quillmere/schema/usage.ts";
import { dailyPing, parse, type UsageSender, usageLogPath } from "./counts.ts";
import { localDay, oldestKeptDay } from "./days.ts";
import { isAccepted, type PostOptions, postPing, USAGE_DAILY_PATH, usageUrl } from "./endpoint.ts";

/** Sends the totals of every finished day. Answers how many days went out; never fails. */
export async function flushUsageCounts(
  who: UsageSender,
  { env, now = Date.now, ...post }: PostOptions & { env: Environment; now?: () => number },
): Promise<number> {
  const log = usageLogPath(env);
  const aside = `${log}.${process.pid}.${now()}.sending`;
  try {
    // New counts go to a fresh log from here on.
    renameSync(log, aside);
  } catch {
    return 0;
  }
  const kept: string[] = [];
  let sent = 0;
  try {
    const days = [...parse(readFileSync(aside, "utf8"))].sort(([a], [b]) => (a < b ? -1 : 1));
    for (const [day, totals] of days) {
      if (day < oldestKeptDay(now())) continue;
      const ping: UsageDailyPing | undefined =
        day < localDay(now()) ? dailyPing(day, totals, who) : undefined;
      const isSent =
        ping !== undefined &&
        isAccepted(await postPing(usageUrl(env, USAGE_DAILY_PATH), ping, post));
      if (isSent) sent += 1;
      else kept.push(...totals.lines);
    }
  } catch {
    // What was not looked at is lost with the file: only counts.
  } finally {
    putBack(log, kept);
    rmSync(aside, { force: true });
  }
  return sent;
}

function putBack(log: string, lines: string[]): void {
  if (lines.length === 0) return;
  try {
    appendFileSync(log, lines.map((line) => `${line}\n`).join(""), { mode: 0o600 });
  } catch {
    // Only counts.
  }
}
