import type { Distillate } from "@quillmere/schema/distillate.ts";
import type {
  SessionDetail,
  SessionRecord,
  SessionRow,
} from "@quillmere/schema/procedures/session-records.ts";
import { forgottenIn } from "../memory/forgotten.ts";
import { conclusionOf } from "../read-models/conclusions.ts";
import { type FoldedSession, isNative } from "../read-models/folded-session.ts";
import { itemWithRef } from "../read-models/items.ts";
import { memoriesOf } from "../read-models/memories.ts";
import { hasTerminal, reachOf } from "../read-models/reach.ts";
import { latestRun } from "../read-models/run-facts.ts";
import { type RowContext, sessionRow, sessionsOnItem } from "../read-models/session-list.ts";
import { openSession } from "../read-models/session-lookup.ts";
import { notFound } from "../refusal.ts";
import { eventWithId } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

/** Issues named in the texts besides the one that the session works on. */
const ALSO_MENTIONED = 10;

export function sessionDetail(context: RowContext, sessionId: string): SessionDetail {
  const { sql } = context;
  const state = openSession(context, sessionId);
  const row = sessionRow(context, sessionId);
  if (!row) throw notFound();
  const { distillate } = conclusionOf(sql, sessionId);
  return {
    session: sessionRecord(context, state, row),
    decisions: [...memoriesOf(sql, sessionId), ...derivedMemories(sql, distillate)],
    lastMessage: agentsLastWords(sql, state),
    neverStarted: row.neverStarted,
    workedIn: row.neverStarted ? workedIn(context, state) : null,
    distillate: distillate ?? null,
    status: row.status,
    prs: state.pullRequests,
  };
}

function sessionRecord(context: RowContext, state: FoldedSession, row: SessionRow): SessionRecord {
  const { startedAt, lastEventAt, concluded, live, attributes, participants, work } = row;
  const { reach, waitsFor } = reachOf(state, live);
  const run = latestRun(state);
  const { repository } = run?.started ?? {};
  const refs = Object.entries(state.transcript.mentions).sort(([, a], [, b]) => b - a);
  const mentioned = refs
    .map(([ref]) => itemWithRef(context, ref))
    .filter((link) => link !== null && link.ref !== work.primary?.ref)
    .slice(0, ALSO_MENTIONED);
  return {
    startedAt,
    lastEventAt,
    concluded,
    live,
    attributes,
    participants,
    run: run
      ? {
          ...(repository && { repository: { fullName: repository } }),
          ...(run.ended && { ended: run.ended.value }),
        }
      : null,
    work: { primary: work.primary, alsoMentioned: mentioned.filter((link) => link !== null) },
    reach,
    steerable: !isNative(state) && (state.consent?.value.length ?? 0) > 0,
    terminal: hasTerminal(state),
    ...(waitsFor && { waitsFor }),
  };
}

function derivedMemories(sql: Sql, distillate: Distillate | undefined): SessionDetail["decisions"] {
  if (distillate?.status !== "ok") return [];
  const isForgotten = forgottenIn(sql);
  const { decisions, deadEnds } = distillate;
  return [
    ...decisions.map((claim) => ({ ...claim, memoryType: "Decision" })),
    ...deadEnds.map((claim) => ({ ...claim, memoryType: "DeadEnd" })),
  ].flatMap(({ text: statement, memoryType, citations: [citationEventId] }) =>
    isForgotten(statement) ? [] : [{ statement, memoryType, citationEventId }],
  );
}

/** The agent's newest words, whole. */
export function agentsLastWords(sql: Sql, { transcript }: FoldedSession): { text: string } | null {
  const event = transcript.answer && eventWithId(sql, transcript.answer.id);
  return event?.type === "quillmere.session.message_posted" ? { text: event.payload.text } : null;
}

/** The newest session on the same issue that did start. */
function workedIn(context: RowContext, { itemId }: FoldedSession): SessionDetail["workedIn"] {
  const onIssue = itemId ? sessionsOnItem(context, itemId.value) : [];
  const worked = onIssue.find(({ neverStarted }) => !neverStarted);
  return worked ? { sessionId: worked.sessionId, title: worked.displayTitle } : null;
}
