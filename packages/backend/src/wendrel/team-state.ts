import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { TeamState, TeamStateLine } from "@quillmere/schema/procedures/wendrel.ts";
import { oneLine } from "@quillmere/schema/words.ts";
import { isMine, reasonOf } from "../attention/candidate.ts";
import type { MainContext } from "../context.ts";
import { isOfHarness } from "../read-models/rosters.ts";
import { startedByCaller } from "../read-models/session-access.ts";
import { activeSessions } from "../read-models/session-list.ts";
import { titleOfRow } from "./refs.ts";

const LINES = 5;
const WORDS = 120;
const RECENT_MS = 24 * 60 * 60 * 1000;
const MOST_SESSIONS = 500;

/** A word that has its capital only as the first of a sentence. Names keep theirs. */
const BEGINNING =
  /^(?:[A-Z][a-z]+(?:ing|ed)|The|This|That|These|An?|It|There|Here|One|Two|Both|All|No|Now|After|When|With)\b/;

const WAITS_ON = {
  question: "asks a question",
  approval: "asks for a permission",
  plan: "has a plan to review",
  turn: "waits for a message",
};

/** Of the last day: what waits for the caller, what runs, and what came to an end. */
export function teamState(context: MainContext): TeamState {
  const since = new Date(context.now - RECENT_MS).toISOString();
  const sessions = activeSessions(context, since, MOST_SESSIONS).filter(isOfHarness);
  const waiting = sessions.filter(
    (session) => isMine(context, session) && (session.needsInput || reasonOf(session)),
  );
  const others = sessions.filter((session) => !waiting.includes(session));
  return {
    needsYou: waiting.slice(0, LINES).map((session) => line(context, session, whyItWaits(session))),
    inFlight: others
      .filter(({ live }) => live)
      .slice(0, LINES)
      .map((session) => line(context, session, session.lastActivity)),
    changed: others
      .filter(({ status, live }) => !live && status?.state === "done")
      .slice(0, LINES)
      .map((session) => line(context, session, session.outcome)),
  };
}

function whyItWaits({ waitingOn, status }: SessionRow): string {
  if (waitingOn) return WAITS_ON[waitingOn];
  return status?.reason ? `failed: ${status.reason}` : "failed";
}

function line(
  context: MainContext,
  session: SessionRow,
  why: string | null | undefined,
): TeamStateLine {
  const { sessionId, entityId, humanName } = session;
  const who = startedByCaller(context, sessionId) ? undefined : humanName;
  return {
    sessionId,
    title: titleOfRow(session),
    href: `/sessions/${entityId}`,
    ...(who && { who }),
    ...(why && { why: oneLine(why, WORDS).replace(BEGINNING, (word) => word.toLowerCase()) }),
  };
}
