import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";

/** The answer to what this computer does not do for others: whoever asked need not wait. */
export function declined(message: RelayMessage, at: string): RelayMessage | undefined {
  switch (message.type) {
    case "lookup.request":
      return { type: "denied", requestId: message.requestId };
    case "agent.message": {
      const receipt = { v: 1, messageId: message.message.id, status: "refused", at } as const;
      return { type: "agent.receipt", receipt };
    }
    case "session.handoff.offer": {
      const { handoffId, sessionId } = message;
      return { type: "session.handoff.answer", handoffId, sessionId, accepted: false };
    }
    default:
      return undefined;
  }
}
