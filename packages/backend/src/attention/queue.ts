import {
  ATTENTION_BUCKETS,
  type AttentionBucket,
  type AttentionCollision,
  type AttentionGroup,
  type AttentionPresence,
  type AttentionQueue,
  type AttentionQueueRequest,
  type AttentionRow,
} from "@quillmere/schema/attention.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { MainContext } from "../context.ts";
import { activeSessions } from "../read-models/session-list.ts";
import { hasTouchedFiles } from "../read-models/touched-files.ts";
import { attentionRow, isMine, liveWork, reasonOf } from "./candidate.ts";
import { findCollisions, workFromRelay } from "./collisions.ts";

const HOUR_MS = 60 * 60 * 1000;

/** Active sessions beyond this are left out, the oldest first. */
const MOST_SESSIONS = 1000;

/** A session with its section, before its row is made: running ones are mostly only counted. */
interface Entry {
  sessionId: string;
  bucket: AttentionBucket;
  isMine: boolean;
  collision: AttentionCollision | null;
  row(): AttentionRow;
}

/** What a person's sessions need from them: each session in the first section that fits it. */
export function attentionQueue(
  context: MainContext,
  { scope, expandRunning, windowHours }: AttentionQueueRequest,
): AttentionQueue {
  const since = new Date(context.now - windowHours * HOUR_MS).toISOString();
  const active = activeSessions(context, since, MOST_SESSIONS + 1);
  const sessions = active.slice(0, MOST_SESSIONS);
  const own = new Set(active.map(({ sessionId }) => sessionId));
  const told = relayedSessions(context).filter(({ sessionId }) => !own.has(sessionId));
  const entries = entriesOf(context, sessions, told);
  const mine = new Set(entries.filter((entry) => entry.isMine).map(({ sessionId }) => sessionId));
  const touchesMine = ({ collision }: Entry) =>
    collision?.with.some(({ sessionId }) => mine.has(sessionId)) ?? false;
  const shown = entries.filter((entry) => scope === "team" || entry.isMine || touchesMine(entry));
  const inBucket = (bucket: AttentionBucket) => shown.filter((entry) => entry.bucket === bucket);
  return {
    generatedAt: new Date(context.now).toISOString(),
    sections: ATTENTION_BUCKETS.map((bucket) => {
      const found = inBucket(bucket);
      const isShown = bucket !== "running" || expandRunning;
      const rows = isShown ? found.map((entry) => entry.row()) : [];
      return { bucket, count: found.length, groups: groupsOf(rows) };
    }),
    counts: {
      needsYou: inBucket("needs_you").length,
      collisions: inBucket("collision").length,
      readyForReview: inBucket("ready_for_review").length,
      running: inBucket("running").length,
    },
    considered: sessions.length + told.length,
    truncated: active.length > MOST_SESSIONS,
  };
}

type RelayedSession = AttentionPresence["sessions"][number];

/** What teammates' computers told of their sessions, as long as it holds. */
function relayedSessions({ ports, workspace, now }: MainContext): RelayedSession[] {
  const told = ports.teammates?.(workspace) ?? [];
  return told
    .filter(({ expiresAt }) => Date.parse(expiresAt) > now)
    .flatMap(({ sessions }) => sessions);
}

function entriesOf(
  context: MainContext,
  sessions: readonly SessionRow[],
  relayed: readonly RelayedSession[],
): Entry[] {
  const isOpen = ({ open, status }: RelayedSession) =>
    open ?? (status === "running" || status === "needs_input");
  const collisions = findCollisions([
    ...sessions.filter(({ live }) => live).map((session) => liveWork(context, session)),
    ...relayed.filter(isOpen).map(workFromRelay),
  ]);
  const own = sessions.flatMap((session): Entry[] => {
    const { sessionId } = session;
    const bucket = bucketOf(context, session, collisions.has(sessionId));
    if (!bucket) return [];
    const collision = (bucket === "collision" && collisions.get(sessionId)) || null;
    const row = () => ({ ...attentionRow(context, session, bucket), collision });
    return [{ sessionId, bucket, isMine: isMine(context, session), collision, row }];
  });
  const others = relayed.map(({ editing: _editing, open: _open, ...told }): Entry => {
    const { sessionId } = told;
    const collides = told.bucket === "running" && collisions.has(sessionId);
    const bucket = collides ? "collision" : told.bucket;
    const collision = (collides && collisions.get(sessionId)) || null;
    const person = { ...told.person, mine: false };
    const row = () => ({ ...told, bucket, person, collision, origin: "relay" as const });
    return { sessionId, bucket, isMine: false, collision, row };
  });
  return [...own, ...others];
}

function bucketOf(
  { sql }: MainContext,
  session: SessionRow,
  collides: boolean,
): AttentionBucket | undefined {
  const { live, status, sessionId } = session;
  if (reasonOf(session)) return "needs_you";
  if (live) return collides ? "collision" : "running";
  const isOver = status?.state === "done";
  return isOver && hasTouchedFiles(sql, sessionId) ? "ready_for_review" : undefined;
}

/** Rows toward one goal stand together; the most urgent row leads its group, and its group the others. */
function groupsOf(rows: readonly AttentionRow[]): AttentionGroup[] {
  const inOrder = [...rows].sort((a, b) => sortKey(a).localeCompare(sortKey(b)));
  const byGoal = Map.groupBy(inOrder, ({ goal }) =>
    goal.kind === "none" ? "none" : `${goal.kind}:${goal.ref}`,
  );
  return [...byGoal].flatMap(([key, ofGoal]) =>
    ofGoal[0] ? [{ key, goal: ofGoal[0].goal, rows: ofGoal }] : [],
  );
}

const URGENCY = { permission: 0, question: 1, failed: 2 };

function sortKey({ reason, repo, person, harness }: AttentionRow): string {
  return [reason ? URGENCY[reason] : 3, repo, person.name, harness].join("\n");
}
