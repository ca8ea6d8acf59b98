import type { Mentionable } from "../mentions.ts";
import type { ReadContext } from "../read-context.ts";

/** Display names by principal. Whoever is known from their work alone has none. */
export function namesIn({
  workspace,
  caller,
}: Pick<ReadContext, "workspace" | "caller">): ReadonlyMap<string, string> {
  const { members, formerMembers = [] } = workspace;
  const named = [...formerMembers, ...members, caller].flatMap(({ principalId, name }) =>
    name ? [[principalId, name] as const] : [],
  );
  return new Map(named);
}

/** Everybody whom a text can mention. */
export function mentionablePeople(context: ReadContext): Mentionable[] {
  const { workspace, caller } = context;
  const people = namesIn({ workspace: { ...workspace, formerMembers: [] }, caller });
  return [...people].map(([id, name]) => ({ id, kind: "human", name }));
}
