import type { DeliveryWait } from "@quillmere/schema/delivery.ts";
import type { ConversationItem } from "../fold/item.ts";
import type { MessageDelivery } from "./delivery-line.ts";

/** How messages reach the agent of a session. */
export interface SteeringFacts {
  /** The agent runs in somebody's terminal. */
  captured: boolean;
  deliversAt?: "step" | "turn";
  /** Whose terminal or laptop it is. */
  ownerName?: string | null;
  /** The machine on which a message starts the session again. */
  wakeOn?: string;
  /** The teammate whose laptop runs a joined session. */
  onLaptopOf?: string;
  /** A message waits until the terminal is quiet. */
  terminal?: boolean;
  /** What the agent does before it reads a message. */
  waitsFor?: DeliveryWait;
}

/** Where each message to the agent is, by the items' ids. Only captured sessions hand them over later. */
export function conversationDeliveries(
  items: readonly ConversationItem[],
  steering: SteeringFacts | undefined,
  agentName: string,
): ReadonlyMap<string, MessageDelivery> {
  const deliveries = new Map<string, MessageDelivery>();
  if (!steering?.captured) return deliveries;
  const { ownerName = null, onLaptopOf, deliversAt, terminal, waitsFor } = steering;
  let agentMessagesSince = 0;
  for (const item of items.toReversed()) {
    if (item.kind !== "message") continue;
    if (item.role === "assistant") agentMessagesSince += 1;
    if (item.role !== "user" || item.origin !== "chat") continue;
    if (item.target === "room" || !item.messageId) continue;
    deliveries.set(
      item.id,
      item.delivered
        ? { state: "delivered", ...item.delivered, ownerName }
        : {
            state: "queued",
            agentName,
            deliversAt,
            onLaptopOf,
            waitsFor,
            ...(agentMessagesSince > 0 && { agentMessagesSince }),
            ...(terminal && { waitsForTerminal: true, ownerName }),
          },
    );
  }
  return deliveries;
}
