import type {
  KnowledgePass,
  KnowledgeSource,
} from "@quillmere/schema/procedures/machine/knowledge.ts";
import { forgottenIn } from "../memory/forgotten.ts";
import { memoryInUse } from "../memory/memory-in-use.ts";
import { notesOf } from "../memory/notes.ts";
import { rememberedFor, sessionTitle } from "../memory/remembered.ts";
import { noteSpend } from "../model/note-spend.ts";
import type { ReadContext } from "../read-context.ts";
import { knowledgeRunEvents } from "../read-models/knowledge-runs.ts";
import { isOpenToAll } from "../read-models/session-access.ts";
import { nextPass } from "./next-pass.ts";
import { isWriting } from "./schedule.ts";
import { docsByModel } from "./written-docs.ts";

/** Of each kind, the newest: a model reads all of them at once. */
const MOST_SOURCES = 300;

/** What docs are to be written from now, if it is time. */
export function duePass(context: ReadContext): KnowledgePass | null {
  const { sql, now } = context;
  const runs = knowledgeRunEvents(sql);
  const { next, sources } = nextPass(context, runs);
  if (isWriting(runs, now) || next?.kind !== "now") return null;
  const { limitUsd, todayUsd } = noteSpend(context);
  return {
    trigger: "sources",
    sourcesAt: sources.until,
    sources: [...remembered(context), ...noted(context)],
    docs: docsByModel(sql).map(({ subject, inputs, items, isGone }) => {
      return { subject, inputs, items, isGone };
    }),
    leftUsd: Math.max(0, limitUsd - todayUsd),
  };
}

/** Docs are everybody's, so what only some may read is no source of theirs. */
function remembered(context: ReadContext): KnowledgeSource[] {
  const { sql } = context;
  const found: KnowledgeSource[] = [];
  for (const { id, type, statement: text, sessionId } of rememberedFor(context)) {
    if (sessionId && !isOpenToAll(sql, sessionId)) continue;
    const about = sessionId
      ? aboutSession(context, sessionId)
      : { session: null, repository: null };
    if (found.push({ id, type, text, citations: [id], ...about }) >= MOST_SOURCES) break;
  }
  return found;
}

function noted(context: ReadContext): KnowledgeSource[] {
  const { sql, now } = context;
  const isForgotten = forgottenIn(sql);
  const found: KnowledgeSource[] = [];
  for (const { id, sessionId, ...note } of notesOf(context, memoryInUse(sql, now).active)) {
    const { type, statement: text, citations } = note;
    if (!isOpenToAll(sql, sessionId) || isForgotten(text)) continue;
    const about = aboutSession(context, sessionId);
    const source = { id, type, text, citations: citations.slice(0, 5), ...about };
    if (found.push(source) >= MOST_SOURCES) break;
  }
  return found;
}

function aboutSession({ sql }: ReadContext, sessionId: string) {
  const row = sql.get<{ repository: string | null }>`
    SELECT repository FROM session_rows WHERE session_id = ${sessionId}`;
  return { session: sessionTitle(sql, sessionId), repository: row?.repository ?? null };
}
