import { z } from "zod";
import { ActivityPost } from "../../activity.ts";
import { CaptureMovesReport, SessionsHeartbeatReport } from "../../events/session-moves.ts";
import { SteeringBoundary } from "../../events/steering.ts";
import { harmlessTwice, mutation, query, SessionInput } from "../procedure.ts";
import type { SessionDocRow } from "../session-records.ts";

/** A message that waits for its agent. */
export interface WaitingMessage {
  messageId: string;
  eventId: string;
  text: string;
  senderPrincipalId: string;
  senderName: string | null;
  /** The text is that of a doc which people attached to the session. */
  doc?: SessionDocRow;
}

const Handover = SessionInput.extend({
  via: SteeringBoundary,
  harness: z.string().min(1).max(40),
});

export const captureProcedures = {
  /** `resend` asks for the whole draft again. */
  "capture.activity": harmlessTwice(mutation(ActivityPost).answers<{ resend: boolean }>()),
  /** What a hook really printed to its agent. */
  "capture.handed": mutation(
    Handover.extend({ messageIds: z.array(z.string().min(1)).min(1).max(200) }),
  ).answers<null>(),
  "capture.heartbeat": harmlessTwice(mutation(SessionsHeartbeatReport).answers<null>()),
  /** Whether every member of the workspace may read a session: only then others may get copies. */
  "capture.isOpenToAll": query(SessionInput).answers<boolean>(),
  "capture.moves": mutation(CaptureMovesReport).answers<null>(),
  /** A message that "capture.handed" does not confirm within 10 s waits again. */
  "capture.takeMessages": mutation(Handover).answers<{ messages: WaitingMessage[] }>(),
};
