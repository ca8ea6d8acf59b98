import { KNOWLEDGE_LINE_MAX, type KnowledgeLine } from "@quillmere/schema/events/knowledge.ts";
import type { WriteContext } from "../context.ts";
import {
  type Correction,
  correctionsOf,
  correctionWithId,
} from "../read-models/knowledge-corrections.ts";
import type { Sql } from "../store/sql.ts";
import { type Change, changesIn } from "./lines.ts";
import { lastWriting } from "./written-docs.ts";

interface Saved {
  docId: string;
  version: number;
  body: string;
  contributors: string[];
}

/** Keeps what people changed in a doc that a model wrote: the next pass leaves it as it is. */
export function noteCorrections(
  context: WriteContext,
  { docId, version: atVersion, body, contributors: authors }: Saved,
): void {
  const { sql } = context;
  const written = lastWriting(sql, docId);
  if (!written) return;
  const { lines, version: fromVersion } = written.payload;
  const changes = changesIn(lines, body).map((change) => onModelsLine(sql, change));
  const known = correctionsOf(sql, docId).filter((one) => one.fromVersion === fromVersion);
  const note = (change: Change) =>
    context.append("quillmere.knowledge.corrected", {
      docId,
      authors,
      fromVersion,
      atVersion,
      ...change,
    });
  // Taken back first: corrections apply in the order in which they are noted, and a text that was
  // moved has to leave its old place before it comes to the new one.
  for (const one of known) {
    if (changes.some((change) => isAbout(one, change))) continue;
    const back = takenBack(one, writtenText(sql, lines, one));
    if (back.action !== one.action || back.text !== one.text) note(back);
  }
  for (const change of changes) {
    const before = known.find((one) => isAbout(one, change));
    if (before?.action === change.action && before.text === change.text) continue;
    note({ ...change, replaces: before?.id ?? change.replaces });
  }
}

/**
 * A line may hold an earlier correction. The next model knows nothing of that one, so what changes now
 * is about the line that the model had written.
 */
function onModelsLine(sql: Sql, change: Change): Change {
  const earlier = change.replaces ? correctionWithId(sql, change.replaces) : undefined;
  if (!earlier) return change;
  if (earlier.anchor) return { ...change, anchor: earlier.anchor };
  const { after, section } = earlier;
  if (change.action === "removed") return takenBack(earlier);
  return { ...change, action: "added", anchor: undefined, after, section };
}

/** What the written doc says where a correction is about. */
function writtenText(sql: Sql, lines: readonly KnowledgeLine[], one: Correction) {
  const line = lines.find(({ correction }) => {
    const earlier = correction ? correctionWithId(sql, correction) : undefined;
    return earlier && isAbout(earlier, one);
  });
  return line?.text;
}

/** Whether two corrections change the same line, or add something at the same place. */
function isAbout(one: Correction, { anchor, after }: Change): boolean {
  if (one.anchor || anchor) return one.anchor?.text === anchor?.text;
  return one.after?.text === after?.text;
}

/** No record says that a correction is gone: one that changes nothing takes its place. */
function takenBack({ id, anchor, ...one }: Correction, written?: string): Change {
  const replaces = id;
  if (anchor?.citations.length === 0 && one.action === "removed") {
    return { action: "removed", anchor, replaces };
  }
  if (anchor) return { action: "edited", anchor, text: written ?? anchor.text, replaces };
  if (written) return { ...one, action: "added", text: written, replaces };
  const text = (one.text ?? "").slice(0, KNOWLEDGE_LINE_MAX);
  return { action: "removed", anchor: { text, citations: [] }, replaces };
}
