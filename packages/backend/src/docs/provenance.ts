import type { KnowledgeLine } from "@quillmere/schema/events/knowledge.ts";
import type { GeneratedProvenance, ProvenanceLine } from "@quillmere/schema/procedures/docs.ts";
import { lastWriting } from "../knowledge/written-docs.ts";
import type { ReadContext } from "../read-context.ts";
import { docVersions, needDoc } from "../read-models/docs.ts";
import { titleOf } from "../read-models/folded-session.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { foldedSession } from "../read-models/session-rows.ts";
import { notFound } from "../refusal.ts";
import { eventWithId } from "../store/event-log.ts";

/** Where each line of a written doc comes from. */
export function docProvenance(
  context: ReadContext,
  { entityId }: { entityId: string },
): { generated: GeneratedProvenance } {
  const { sql } = context;
  const doc = needDoc(sql, entityId);
  const written = lastWriting(sql, entityId);
  if (!written) throw notFound();
  const { subject, lines, version } = written.payload;
  const cited = [...new Set(lines.flatMap(({ citations }) => citations))];
  const events = cited.flatMap((id) => eventWithId(sql, id) ?? []);
  return {
    generated: {
      kind: subject.kind,
      sessions: new Set(events.flatMap(({ sessionId }) => sessionId ?? [])).size,
      remembered: events.filter(({ sessionId }) => !sessionId).length,
      writtenAt: doc.generated?.writtenAt ?? written.occurredAt,
      // A pass saves versions, too: nobody contributed to those.
      editedSince: docVersions(sql, entityId).some(
        (saved) => saved.version > version && saved.contributors.length > 0,
      ),
      lines: lines.map((line) => provenanceLine(context, line)),
    },
  };
}

function provenanceLine(
  context: ReadContext,
  { kind, text, citations, correction }: KnowledgeLine,
): ProvenanceLine {
  const corrected = correction ? eventWithId(context.sql, correction) : undefined;
  const isPersons = corrected?.type === "quillmere.knowledge.corrected";
  const sources = citations.flatMap((id) => sourceOf(context, id) ?? []);
  return {
    kind,
    text,
    sources,
    origin: isPersons ? "person" : "written",
    correctedBy: isPersons ? corrected.payload.authors : [],
    hiddenSources: citations.length - sources.length,
  };
}

function sourceOf(context: ReadContext, eventId: string): ProvenanceLine["sources"][0] | undefined {
  const event = eventWithId(context.sql, eventId);
  if (!event) return undefined;
  const { occurredAt: learnedAt, sessionId } = event;
  if (!sessionId) return { eventId, learnedAt };
  if (!canOpenSession(context, sessionId)) return undefined;
  const state = foldedSession(context.sql, sessionId);
  const sessionTitle = state ? titleOf(state) : null;
  return { eventId, learnedAt, sessionId, sessionEntityId: sessionId, sessionTitle };
}
