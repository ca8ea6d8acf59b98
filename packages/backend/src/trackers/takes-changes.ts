import type { ReadContext } from "../read-context.ts";

const SETTING = "tracker-writes:";

/** How settings name whether a tracker lets this workspace change its issues. */
export const trackerWritesSetting = (provider: string) => `${SETTING}${provider}`;

/** The connected trackers whose issues may be changed here. On a computer each belongs to its tracker. */
export function trackersTakingChanges({
  sql,
  workspace,
}: Pick<ReadContext, "sql" | "workspace">): ReadonlySet<string> {
  if (workspace.side === "local") return new Set();
  const rows = sql.all<{ name: string }>`
    SELECT name FROM settings WHERE name LIKE ${`${SETTING}%`} AND value = 'true' ORDER BY name`;
  return new Set(rows.map(({ name }) => name.slice(SETTING.length)));
}
