import type { EventType, PayloadOf } from "@quillmere/schema/events/types.ts";

/** What a caller states of an act; the store knows the workspace. */
export type ActPayload<Type extends EventType> = Omit<PayloadOf<Type>, "workspaceId">;

export interface ActOptions {
  /** When it happened, if that was not now. */
  at?: string;
  /** Names the fact: telling it again writes nothing. */
  key?: string;
  /** The session that it belongs to, where the payload names none. */
  sessionId?: string;
  /** The one person who may read it. */
  readerId?: string;
}

/** Writes something that the caller did into the log; answers the event's id. */
export type AppendAct<Answer> = <Type extends EventType>(
  type: Type,
  payload: ActPayload<Type>,
  options?: ActOptions,
) => Answer;
