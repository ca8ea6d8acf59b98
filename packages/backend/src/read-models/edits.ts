import { fileChangesFromBlocks } from "@quillmere/changes/file-changes.ts";
import { withResultCreated, withResultPatch } from "@quillmere/changes/result-patch.ts";
import { isSelfResolvingTool } from "@quillmere/changes/tool-names.ts";
import type { SessionContentBlock } from "@quillmere/schema/events/messages.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { eventAt, type StoredEvent } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { ReadModel } from "./read-model.ts";
import { restoredInput } from "./restored-inputs.ts";

type Posted = Extract<StoredEvent, { type: "quillmere.session.message_posted" }>;
type ToolResult = Extract<SessionContentBlock, { kind: "tool_result" }>;

/**
 * The calls by which agents edited files, with the paths. What they changed, up to 1 MiB each, stays
 * in the log until somebody looks. A call always arrives before its result. Long sessions edit the
 * same files thousands of times: `edited_paths` has them once, for polls, without failed calls.
 */
export const edits: ReadModel = {
  version: 2,
  tables: `
    CREATE TABLE edit_calls (
      session_id TEXT NOT NULL,
      tool_use_id TEXT NOT NULL,
      called_at TEXT NOT NULL,
      arrival INTEGER NOT NULL,
      result_arrival INTEGER,
      failed INTEGER NOT NULL DEFAULT 0,
      paths TEXT NOT NULL,
      PRIMARY KEY (session_id, tool_use_id)
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE edited_paths (
      session_id TEXT NOT NULL,
      paths TEXT NOT NULL,
      first_at TEXT NOT NULL,
      last_at TEXT NOT NULL,
      PRIMARY KEY (session_id, paths)
    ) STRICT, WITHOUT ROWID;
  `,
  fold(sql, events) {
    const others = new Set<string>();
    for (const event of events) {
      if (event.type === "quillmere.session.message_posted") foldPosted(sql, event, others);
    }
  },
};

export interface EditCall {
  session_id: string;
  tool_use_id: string;
  called_at: string;
  arrival: number;
  result_arrival: number | null;
  failed: number;
  /** A JSON list. */
  paths: string;
}

/** The calls with which an agent edited files, in its order. */
export function editCalls(sql: Sql, sessionId: string): EditCall[] {
  return sql.all<EditCall>`
    SELECT * FROM edit_calls WHERE session_id = ${sessionId} ORDER BY called_at, arrival`;
}

/** The paths that one call of an agent edited. */
export function editedBy(sql: Sql, sessionId: string, toolUseId: string): string[] {
  const call = sql.get<{ paths: string }>`
    SELECT paths FROM edit_calls WHERE session_id = ${sessionId} AND tool_use_id = ${toolUseId}`;
  return call ? JSON.parse(call.paths) : [];
}

/** What a call changed, with what its result and a later restore tell of it. */
export function changesOfCall(sql: Sql, call: EditCall): FileChange[] {
  const posted = postedAt(sql, call.arrival);
  const block = posted?.payload.blocks?.find(
    (one) => one.kind === "tool_use" && one.toolUseId === call.tool_use_id,
  );
  if (!posted || block?.kind !== "tool_use") return [];
  const whole = block.truncated ? restoredInput(sql, call.session_id, block.toolUseId) : undefined;
  const known = whole === undefined ? block : { ...block, input: whole, truncated: undefined };
  const changes = fileChangesFromBlocks(posted.payload.agent, [known]);
  const result = resultOf(sql, call);
  if (!result) {
    const outcome = isSelfResolvingTool(block.name) ? "ok" : "pending";
    return changes.map((change) => ({ ...change, outcome }));
  }
  if (result.isError) {
    return changes.map((change) => ({
      ...change,
      outcome: "error",
      resultContent: result.content,
    }));
  }
  const patched = withResultPatch(changes, block.toolUseId, result.patch);
  return withResultCreated(patched, result.created).map((change) => ({ ...change, outcome: "ok" }));
}

/** Most calls edit nothing: `others` holds those that just came, whose results tell nothing here. */
function foldPosted(sql: Sql, { payload, occurredAt, arrival }: Posted, others: Set<string>): void {
  const { sessionId, agent, blocks = [] } = payload;
  for (const block of blocks) {
    if (block.kind === "tool_use") {
      const paths = fileChangesFromBlocks(agent, [block]).map(({ path }) => path);
      if (paths.length === 0) {
        others.add(block.toolUseId);
        continue;
      }
      const { changes } = sql.run`
        INSERT INTO edit_calls (session_id, tool_use_id, called_at, arrival, paths)
        VALUES (${sessionId}, ${block.toolUseId}, ${occurredAt}, ${arrival},
          ${JSON.stringify(paths)}) ON CONFLICT DO NOTHING`;
      if (changes > 0) noteEdited(sql, sessionId, JSON.stringify(paths), occurredAt);
    } else if (block.kind === "tool_result" && !others.has(block.toolUseId)) {
      const { changes } = sql.run`
        UPDATE edit_calls SET result_arrival = ${arrival}, failed = ${block.isError ? 1 : 0}
        WHERE session_id = ${sessionId} AND tool_use_id = ${block.toolUseId}
          AND result_arrival IS NULL`;
      if (changes > 0 && block.isError) forgetFailed(sql, sessionId, block.toolUseId);
    }
  }
}

function noteEdited(sql: Sql, sessionId: string, paths: string, at: string): void {
  sql.run`
    INSERT INTO edited_paths VALUES (${sessionId}, ${paths}, ${at}, ${at})
    ON CONFLICT DO UPDATE SET first_at = min(first_at, ${at}), last_at = max(last_at, ${at})`;
}

/** Other calls may have edited the same files. */
function forgetFailed(sql: Sql, sessionId: string, toolUseId: string): void {
  const paths = JSON.stringify(editedBy(sql, sessionId, toolUseId));
  sql.run`DELETE FROM edited_paths WHERE session_id = ${sessionId} AND paths = ${paths}`;
  sql.run`
    INSERT INTO edited_paths
    SELECT session_id, paths, min(called_at), max(called_at) FROM edit_calls
    WHERE session_id = ${sessionId} AND paths = ${paths} AND failed = 0 GROUP BY paths`;
}

function resultOf(sql: Sql, call: EditCall): ToolResult | undefined {
  const posted = call.result_arrival === null ? undefined : postedAt(sql, call.result_arrival);
  const result = posted?.payload.blocks?.find(
    (block) => block.kind === "tool_result" && block.toolUseId === call.tool_use_id,
  );
  return result?.kind === "tool_result" ? result : undefined;
}

function postedAt(sql: Sql, arrival: number): Posted | undefined {
  const event = eventAt(sql, arrival);
  return event?.type === "quillmere.session.message_posted" ? event : undefined;
}
