import { ASSISTANT_AGENT, harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import type { PrincipalRef } from "@quillmere/schema/events/envelope.ts";
import type { AgentRow } from "@quillmere/schema/procedures/agents.ts";
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { harnessForAgent } from "@quillmere/session-runtime/harnesses.ts";
import { entityIdOf } from "../entity-ids.ts";
import type { ReadContext } from "../read-context.ts";
import { Refusal } from "../refusal.ts";
import { openItemCounts } from "./items.ts";
import { namesIn } from "./names.ts";
import { recentSessionsOf } from "./session-list.ts";
import { guestSessions, type Tally, talliesOf } from "./session-tallies.ts";
import { unmergedPeople } from "./tracker-people.ts";

/** Sessions that an agent's row names. */
const RECENT = 5;

/** Stamps of sessions without a harness: the assistant's conversations and imported chats. */
const NO_HARNESS = new Set<string>([ASSISTANT_AGENT, "claude-ai", "chatgpt"]);

/** An agent works in the session, or did: it is no conversation with the assistant, no imported chat. */
export function isOfHarness({ attributes }: SessionRow): boolean {
  return !NO_HARNESS.has(harnessOfAgent(attributes.agent) ?? "");
}

/** Everyone the workspace knows, by name; who has none comes last. */
export function allPrincipals(context: ReadContext): Principal[] {
  const agents = [...harnessesIn(context).keys()].map((harness): Principal => {
    const displayName = harnessLabel(harness);
    return { id: agentId(harness), kind: "agent", displayName, member: false };
  });
  // Known from a tracker alone.
  const strangers = [...unmergedPeople(context.sql)].map(([id, displayName]): Principal => {
    return { id, kind: "human", displayName, member: false };
  });
  const people = peopleIn(context, talliesOf(context, "person"));
  return [...people, ...strangers, ...agents].sort(byName);
}

/** People and agents as events name them. Refuses ids that are nobody's here. */
export function knownPrincipals(context: ReadContext, ids: readonly string[]): PrincipalRef[] {
  const kinds = new Map(allPrincipals(context).map(({ id, kind }) => [id, kind]));
  return [...new Set(ids)].map((id) => {
    const kind = kinds.get(id);
    if (!kind)
      throw new Refusal("BAD_REQUEST", "This workspace does not know one of these people.");
    return { id, kind };
  });
}

/** Members, and whoever is known from their work. */
function peopleIn(context: ReadContext, atWork: ReadonlyMap<string, Tally>): Principal[] {
  const names = namesIn(context);
  const members = new Set(context.workspace.members.map(({ principalId }) => principalId));
  return [...new Set([...members, ...names.keys(), ...atWork.keys()])].map((id) => {
    return { id, kind: "human", displayName: names.get(id) ?? null, member: members.has(id) };
  });
}

/**
 * Members and people known from their work, with what the reader may see of it: the reader first,
 * then whoever was at work last, then the others by name.
 */
export function peopleRows(context: ReadContext): PersonRow[] {
  const atWork = talliesOf(context, "person");
  const starters = talliesOf(context, "starter");
  const guests = guestSessions(context);
  const openItems = openItemCounts(context);
  const rows = peopleIn(context, atWork)
    .sort(byName)
    .map(({ id, displayName, member }) => ({
      principalId: id,
      displayName,
      member,
      sharedThroughGit: !member && guests.has(id),
      openItemCount: openItems.get(id) ?? 0,
      sessionCount: starters.get(id)?.sessions ?? 0,
      copiedSessions: guests.get(id),
      lastActiveAt: atWork.get(id)?.last_at ?? null,
    }));
  const me = context.caller.principalId;
  const place = ({ principalId, lastActiveAt }: PersonRow) =>
    principalId === me ? "~" : (lastActiveAt ?? "");
  return rows.sort((a, b) => (place(a) < place(b) ? 1 : place(a) > place(b) ? -1 : 0));
}

/** One row for each harness, the one at work last first. */
export function agentRows(context: ReadContext): AgentRow[] {
  return [...harnessesIn(context).values()].map(({ name: agent, sessions, last_at }) => ({
    entityId: agentId(agent),
    agent,
    sessionCount: sessions,
    lastSessionAt: last_at,
    recentSessions: recentSessionsOf(context, agent, RECENT),
  }));
}

/** The harnesses that worked here, the last one first. */
export function harnessesIn(context: ReadContext): ReadonlyMap<string, Tally> {
  const tallies = talliesOf(context, "harness");
  for (const stamp of NO_HARNESS) tallies.delete(stamp);
  return tallies;
}

/** What people call a harness. */
export function harnessLabel(harness: string): string {
  return harnessForAgent(harness)?.label ?? harness;
}

export function agentId(harness: string): string {
  return entityIdOf("agent", harness);
}

function byName(a: Principal, b: Principal): number {
  if (!a.displayName || !b.displayName) return a.displayName ? -1 : b.displayName ? 1 : 0;
  return a.displayName.localeCompare(b.displayName);
}
