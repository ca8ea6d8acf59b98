import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import { noteWithId } from "../memory/notes.ts";
import type { Caller } from "../read-context.ts";
import { visibleTo } from "../read-models/access.ts";
import { itemState } from "../read-models/items.ts";
import { machine } from "../read-models/machines.ts";
import { isOwnSession, starterOf } from "../read-models/session-access.ts";
import { eventWithId } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import type { Asker } from "./session-roles.ts";

/** Whether somebody may touch what an event names besides its session. What is not known is free. */
export interface Ownership<Payload> {
  holds(asker: Asker, payload: Payload): boolean;
  refusal: string;
}

/** A run works with the rights of whose machine it is. */
export const OWN_MACHINE: Ownership<{ runtimeId: string }> = {
  holds: ({ sql, caller }, { runtimeId }) => isMe(caller, machine(sql, runtimeId)?.principalId),
  refusal: "Only the person whose computer this is can start runs on it.",
};

/** A subagent's session is shown within the one that started it. */
export const OWN_PARENT: Ownership<Pick<PayloadOf<"quillmere.session.created">, "parent">> = {
  holds: (asker, { parent }) =>
    !parent || [parent.sessionId, parent.rootSessionId].every((id) => isOwnSession(asker, id)),
  refusal: "Only the person who started a session can add to it.",
};

export const OWN_NAME: Ownership<{ principalId: string }> = {
  holds: ({ caller }, { principalId }) => isMe(caller, principalId),
  refusal: "Only the person themselves can say this.",
};

export const OWN_DEVICE: Ownership<{ principalId: string }> = {
  holds: ({ caller }, { principalId }) => caller.isAdmin || isMe(caller, principalId),
  refusal: "Only the person whose computer this is, or an admin, can do this.",
};

export const OPEN_ISSUE: Ownership<{ itemId: string }> = {
  holds: ({ sql, caller }, { itemId }) =>
    sql.get`SELECT 1 FROM items WHERE item_id = ${itemId} AND NOT ${visibleTo(caller)}` ===
    undefined,
  refusal: "You do not have access to this issue.",
};

/** Nobody makes somebody else's issue anew, or decides who reads it. */
export const OWN_ISSUE: Ownership<{ itemId: string }> = {
  holds: ({ sql, caller }, { itemId }) => isMe(caller, itemState(sql, itemId)?.creatorId),
  refusal: "Only the person who made this issue can do this.",
};

const NOT_YOUR_MEMORY = "Only the person whose memory this is can change it.";

/** A new memory may take the place of an earlier one. */
export const OWN_EARLIER_MEMORY: Ownership<{ supersedes?: string }> = {
  holds: ({ sql, caller }, { supersedes }) =>
    !supersedes || isMe(caller, ownerOfMoment(sql, supersedes)),
  refusal: NOT_YOUR_MEMORY,
};

export const OWN_CLAIM: Ownership<Pick<PayloadOf<"quillmere.memory.curated">, "anchor">> = {
  holds: ({ sql, caller }, { anchor }) =>
    anchor.citations.every((eventId) => isMe(caller, ownerOfMoment(sql, eventId))),
  refusal: NOT_YOUR_MEMORY,
};

export const OWN_MEMORY: Ownership<
  Pick<PayloadOf<"quillmere.memory.shareable_set">, "memoryId" | "memoryKind">
> = {
  holds: ({ sql, caller }, { memoryId, memoryKind }) => {
    const isDerived = memoryKind === "derived";
    return isMe(
      caller,
      isDerived ? noteWithId(sql, memoryId)?.starterId : ownerOfMoment(sql, memoryId),
    );
  },
  refusal: NOT_YOUR_MEMORY,
};

/** Who remembered something; what a session said belongs to whoever started it. */
function ownerOfMoment(sql: Sql, eventId: string): string | undefined {
  const event = eventWithId(sql, eventId);
  if (!event || event.type === "quillmere.memory.remembered") return event?.actor.id;
  return event.sessionId && starterOf(sql, event.sessionId);
}

function isMe({ principalId, formerIds = [] }: Caller, id: string | null | undefined): boolean {
  return !id || id === principalId || formerIds.includes(id);
}
