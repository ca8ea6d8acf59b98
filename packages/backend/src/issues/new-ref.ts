import { randomInt } from "node:crypto";
import type { WriteContext } from "../context.ts";
import { settingOf } from "../read-models/settings.ts";
import { factOf, saveFact } from "../store/facts.ts";
import type { Sql } from "../store/sql.ts";

const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

/**
 * "W-12" for the next issue. In a Local team every computer counts by itself, so its refs carry a tag
 * of the store: "W-4ABC-12".
 */
export function newRef({ sql, workspace }: WriteContext): string {
  const letter = settingOf<string>(sql, "issue-prefix")?.value ?? "W";
  const { side, name, isSharedWithTeam } = workspace;
  const isLocalTeam = side === "local" && (name !== null || isSharedWithTeam);
  const start = isLocalTeam ? `${letter}-${storeTag(sql)}-` : `${letter}-`;
  return `${start}${lastNumber(sql, start) + 1}`;
}

function storeTag(sql: Sql): string {
  const known = factOf(sql, "issue-tag");
  if (known) return known;
  const letters = [1, 2, 3].map(() => LETTERS[randomInt(LETTERS.length)]);
  const tag = `${randomInt(10)}${letters.join("")}`;
  saveFact(sql, "issue-tag", tag);
  return tag;
}

/** Deleted issues count too: their refs still mean them. */
function lastNumber(sql: Sql, start: string): number {
  const row = sql.get<{ last: number | null }>`
    SELECT max(CAST(substr(ref, ${start.length + 1}) AS INTEGER)) AS last FROM item_refs
    WHERE ref >= ${start} AND ref < ${`${start}:`}
      AND substr(ref, ${start.length + 1}) NOT GLOB '*[^0-9]*'`;
  return row?.last ?? 0;
}
