import type { AgentRow } from "@quillmere/schema/procedures/agents.ts";
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";
import type { ReadContext } from "../context.ts";
import { entityIdOf } from "../entity-ids.ts";
import { openItemCounts } from "./items.ts";
import { laterTime } from "./latest.ts";
import { namesIn } from "./names.ts";
import { sessionTitles, type VisibleSession, visibleSessions } from "./session-list.ts";

/** Sessions that an agent's row names. */
const RECENT = 5;

/** Stamps of sessions without a harness: the assistant's conversations and imported chats. */
const NO_HARNESS = new Set(["wendrel", "claude-ai", "chatgpt"]);

/** Everyone the workspace knows, by name; who has none comes last. */
export function allPrincipals(context: ReadContext): Principal[] {
  return principalsIn(context, lastActs(context, visibleSessions(context)));
}

function principalsIn(context: ReadContext, acts: ReadonlyMap<string, string>): Principal[] {
  const names = namesIn(context);
  const members = new Set(context.workspace.members.map(({ principalId }) => principalId));
  const humans = [...new Set([...members, ...names.keys(), ...acts.keys()])];
  const people = humans.map((id): Principal => {
    return { id, kind: "human", displayName: names.get(id) ?? null, member: members.has(id) };
  });
  const agents = [...harnessSessions(context).keys()].map((harness): Principal => {
    return {
      id: agentId(harness),
      kind: "agent",
      displayName: harnessLabel(harness),
      member: false,
    };
  });
  return [...people, ...agents].sort(byName);
}

/**
 * Members and people known from their work, with what the reader may see of it: the reader first,
 * then whoever was at work last, then the others by name.
 */
export function peopleRows(context: ReadContext): PersonRow[] {
  const sessions = visibleSessions(context);
  const started = Map.groupBy(sessions, ({ starter_id }) => starter_id);
  const openItems = openItemCounts(context);
  const acts = lastActs(context, sessions);
  const rows = principalsIn(context, acts)
    .filter(({ kind }) => kind === "human")
    .map(({ id, displayName, member }) => {
      const own = started.get(id) ?? [];
      return {
        principalId: id,
        displayName,
        member,
        sharedThroughGit: !member && own.some(({ through_git }) => through_git),
        openItemCount: openItems.get(id) ?? 0,
        sessionCount: own.length,
        lastActiveAt: acts.get(id) ?? null,
      };
    });
  const me = context.caller.principalId;
  const place = ({ principalId, lastActiveAt }: PersonRow) =>
    principalId === me ? "~" : (lastActiveAt ?? "");
  return rows.sort((a, b) => (place(a) < place(b) ? 1 : place(a) > place(b) ? -1 : 0));
}

/** One row for each harness, the one at work last first. */
export function agentRows(context: ReadContext): AgentRow[] {
  return [...harnessSessions(context)].map(([agent, sessions]) => ({
    entityId: agentId(agent),
    agent,
    sessionCount: sessions.length,
    lastSessionAt: sessions[0]?.sort_at ?? null,
    recentSessions: sessionTitles(context, sessions.slice(0, RECENT)),
  }));
}

/** What people call a harness. */
export function harnessLabel(harness: string): string {
  return harnessById(harness)?.label ?? harness;
}

function agentId(harness: string): string {
  return entityIdOf("agent", harness);
}

function harnessSessions(context: ReadContext): Map<string, VisibleSession[]> {
  const ofHarness = visibleSessions(context).filter(
    ({ harness }) => harness !== null && !NO_HARNESS.has(harness),
  );
  return Map.groupBy(ofHarness, ({ harness }) => harness ?? "");
}

/** People by their last act in these sessions. */
function lastActs(
  { sql }: ReadContext,
  sessions: readonly VisibleSession[],
): ReadonlyMap<string, string> {
  const seen = new Set(sessions.map(({ session_id }) => session_id));
  const acts = sql.each<{ session_id: string; principal_id: string; last_act_at: string }>`
    SELECT session_id, principal_id, last_act_at FROM participants WHERE kind = 'human'`;
  const last = new Map<string, string>();
  for (const { session_id, principal_id, last_act_at } of acts) {
    if (!seen.has(session_id)) continue;
    last.set(principal_id, laterTime(last.get(principal_id), last_act_at));
  }
  return last;
}

function byName(a: Principal, b: Principal): number {
  if (!a.displayName || !b.displayName) return a.displayName ? -1 : b.displayName ? 1 : 0;
  return a.displayName.localeCompare(b.displayName);
}
