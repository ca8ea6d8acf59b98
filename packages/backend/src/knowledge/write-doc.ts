import { randomUUID } from "node:crypto";
import { fromLineDiff } from "@quillmere/changes/text-operations.ts";
import type { KnowledgeLine } from "@quillmere/schema/events/knowledge.ts";
import type { DocText } from "@quillmere/schema/procedures/machine/knowledge.ts";
import type { WriteContext } from "../context.ts";
import { landEdit, liveText } from "../docs/live-text.ts";
import { saveDoc } from "../docs/versions.ts";
import { docVersions, savedText } from "../read-models/docs.ts";
import { correctionsOf } from "../read-models/knowledge-corrections.ts";
import { memoryAt } from "../read-models/memories.ts";
import { isOpenToAll } from "../read-models/session-access.ts";
import { eventWithId } from "../store/event-log.ts";
import { markdownOf, withCorrections } from "./lines.ts";
import { noteCorrections } from "./note-corrections.ts";
import { docsByModel, type WrittenByModel } from "./written-docs.ts";

export type Outcome = "created" | "updated" | "unchanged" | "refused";

/** Takes a doc from a model. What people changed in it stays, and what they deleted stays away. */
export function writeKnowledgeDoc(context: WriteContext, text: DocText): Outcome {
  const known = docsByModel(context.sql).find(({ subject }) => subject.key === text.subject.key);
  const lines = text.lines.filter((line) => isOpen(context, line));
  if (known?.isGone || lines.length === 0) return "refused";
  if (known) return rewrite(context, known, { ...text, lines });
  const docId = randomUUID();
  const { title } = text.subject;
  context.append("quillmere.doc.created", { docId, title, body: markdownOf(lines) });
  context.append("quillmere.knowledge.doc_written", { ...text, lines, docId, version: 1 });
  return "created";
}

/** Takes out of written docs what not everybody may read any more, or what was forgotten. */
export function pruneDocs(context: WriteContext): number {
  const outdated = docsByModel(context.sql).filter(
    ({ isGone, lines }) => !isGone && !lines.every((line) => isOpen(context, line)),
  );
  for (const doc of outdated) {
    const lines = doc.lines.filter((line) => isOpen(context, line));
    // Nothing it was written from is the same: the next pass writes it anew.
    rewrite(context, doc, { ...doc, lines, inputs: "pruned" });
  }
  return outdated.length;
}

function rewrite(
  context: WriteContext,
  { docId }: Pick<WrittenByModel, "docId">,
  text: DocText,
): Outcome {
  const { sql } = context;
  // What somebody is typing becomes a correction first, and so does a version that was put back.
  saveDoc(context, { entityId: docId });
  const [newest] = docVersions(sql, docId);
  if (newest) noteCorrections(context, { ...newest, docId, body: savedText(sql, docId).body });
  const corrected = withCorrections(text.lines, correctionsOf(sql, docId));
  const lines = corrected.filter((line) => isOpen(context, line));
  const live = liveText(sql, docId);
  const body = markdownOf(lines);
  let { version } = savedText(sql, docId);
  const isChanged = body !== live.body;
  if (isChanged) {
    const op = fromLineDiff(live.body, body);
    const revision = landEdit(context, docId, live, { op, clientOpId: `pass-${randomUUID()}` });
    version += 1;
    const saved = { docId, version, revision, body, contributors: [] };
    context.append("quillmere.doc.version_saved", saved);
  }
  context.append("quillmere.knowledge.doc_written", { ...text, lines, docId, version });
  return isChanged ? "updated" : "unchanged";
}

/** Everybody may read all that a line rests on, and none of it was forgotten. What people wrote stays. */
function isOpen({ sql }: WriteContext, { citations, correction }: KnowledgeLine): boolean {
  return citations.every((id) => {
    const event = eventWithId(sql, id);
    if (!event) return false;
    const isForgotten = event.type === "quillmere.memory.remembered" && !memoryAt(sql, id);
    return !(isForgotten && !correction) && (!event.sessionId || isOpenToAll(sql, event.sessionId));
  });
}
