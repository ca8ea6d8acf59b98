import { mayWrite } from "@quillmere/changes/acting-call.ts";
import { mayHaveChangedDuring } from "@quillmere/changes/file-times.ts";
import { relativePath } from "@quillmere/schema/paths.ts";
import type { CommitSession } from "@quillmere/schema/procedures/machine/commits.ts";
import { type TreeRecord, treeRecordsOf } from "../read-models/tree-records.ts";
import { firstIdAt } from "../store/event-ids.ts";
import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

/** What a session did longer ago counts as unknown. */
const MOST_MESSAGES = 500;
/** An agent may note a call only after it. */
const LATE_MS = 60_000;

/**
 * Whether a session that made a commit found all these files as they are: each was written while
 * nothing of it ran, or its turn changed other lines of the file. It is known to have changed none of
 * the lines that are asked about.
 */
export function foundFiles(sql: Sql, maker: CommitSession, paths: readonly string[]): boolean {
  const records = treeRecordsOf(sql, maker.sessionId);
  const record = records.find(({ commit_sha }) => commit_sha === maker.sha);
  const event = record && eventAt(sql, record.arrival);
  if (event?.type !== "quillmere.session.files_changed" || paths.length === 0) return false;
  const { root, files } = event.payload;
  // Git notes whole seconds.
  const committedAt = Date.parse(event.occurredAt) + 999;
  const turn = records.find((one) => one.root === root && isTurnAt(one, committedAt));
  const changedInTurn = new Set<string>(turn && JSON.parse(turn.paths));
  const wrote = writingTimes(sql, maker.sessionId, committedAt);
  return paths.every((path) => {
    const file = files.find(({ path: now, previousPath = now }) => {
      return [now, previousPath].some((one) => relativePath(one, root) === path);
    });
    if (!file) return false;
    // No line of it tells who moved it.
    const isOnlyMoved = file.status === "renamed" && file.added === 0 && file.removed === 0;
    return (
      (changedInTurn.has(file.path) && !isOnlyMoved) ||
      (file.changedAt !== undefined && !wrote(Date.parse(file.changedAt)))
    );
  });
}

function isTurnAt({ span, started_at, ended_at }: TreeRecord, time: number): boolean {
  return span === "turn" && Date.parse(started_at) <= time && time - 999 <= Date.parse(ended_at);
}

/** Tells of a time before the commit whether a call ran then that may have written files. */
function writingTimes(sql: Sql, sessionId: string, until: number): (time: number) => boolean {
  const messages = sql.all<{ arrival: number }>`
    SELECT arrival FROM events
    WHERE session_id = ${sessionId} AND type = 'quillmere.session.message_posted'
      AND id < ${firstIdAt(until + LATE_MS)}
    ORDER BY arrival DESC LIMIT ${MOST_MESSAGES}`;
  const running = new Map<string, number>();
  const times: { from: number; to: number }[] = [];
  let last = 0;
  for (const { arrival } of messages.toReversed()) {
    const event = eventAt(sql, arrival);
    if (event?.type !== "quillmere.session.message_posted") continue;
    const at = Date.parse(event.occurredAt);
    if (last === 0 && messages.length === MOST_MESSAGES) times.push({ from: 0, to: at });
    for (const block of event.payload.blocks ?? []) {
      // It began after what was said before, however late it was noted.
      if (block.kind === "tool_use" && mayWrite(block.name, block.input))
        running.set(block.toolUseId, last);
      if (block.kind !== "tool_result") continue;
      const from = running.get(block.toolUseId);
      if (from !== undefined) times.push({ from, to: at });
      running.delete(block.toolUseId);
    }
    last = at;
  }
  for (const from of running.values()) times.push({ from, to: Infinity });
  return (time) => times.some((call) => mayHaveChangedDuring(time, call));
}
