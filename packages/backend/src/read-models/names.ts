import type { ReadContext } from "../context.ts";
import type { Mentionable } from "../mentions.ts";

/** Display names by principal: members, and people known from what came through git or a relay. */
export function namesIn({ sql, workspace, caller }: ReadContext): ReadonlyMap<string, string> {
  const known = sql.all<{ principal_id: string; name: string }>`
    SELECT principal_id, name FROM people WHERE name IS NOT NULL`;
  const names = new Map(known.map(({ principal_id, name }) => [principal_id, name]));
  for (const { principalId, name } of [...workspace.members, caller]) {
    if (name) names.set(principalId, name);
  }
  return names;
}

/** Everybody whom a text can mention. */
export function mentionablePeople(context: ReadContext): Mentionable[] {
  return [...namesIn(context)].map(([id, name]) => ({ id, kind: "human", name }));
}
