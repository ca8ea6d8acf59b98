import { type DeliveryWait, deliveryWaitLine } from "@quillmere/schema/delivery.ts";
import type { SteeringBoundary } from "@quillmere/schema/events/steering.ts";
import { plural } from "@quillmere/schema/words.ts";

/** Where a message to the agent is. */
export type MessageDelivery =
  | {
      state: "queued";
      agentName: string;
      /** Messages that the agent has posted since without reading it. */
      agentMessagesSince?: number;
      /** The teammate whose machine runs a joined session. */
      onLaptopOf?: string;
      deliversAt?: "step" | "turn";
      waitsFor?: DeliveryWait;
      /** It waits until the owner's terminal is quiet. */
      waitsForTerminal?: boolean;
      ownerName?: string | null;
    }
  | { state: "delivered"; via: SteeringBoundary; at: string; ownerName?: string | null };

type Queued = Extract<MessageDelivery, { state: "queued" }>;
type Delivered = Extract<MessageDelivery, { state: "delivered" }>;

export function deliveryLine(delivery: MessageDelivery): string {
  return delivery.state === "queued" ? queuedLine(delivery) : deliveredLine(delivery);
}

function queuedLine(queued: Queued): string {
  const { agentName, agentMessagesSince = 0, onLaptopOf, deliversAt, ownerName } = queued;
  if (agentMessagesSince > 0) {
    const messages = plural(agentMessagesSince, "message");
    return `still queued · ${agentName} has posted ${messages} since without picking it up`;
  }
  if (onLaptopOf) {
    return deliversAt === "step"
      ? `on ${onLaptopOf}'s laptop, queued behind a running step`
      : `on ${onLaptopOf}'s laptop, queued for ${agentName}'s next turn`;
  }
  if (queued.waitsFor) {
    return `queued · ${deliveryWaitLine(queued.waitsFor, { agentName, ownerName })}`;
  }
  if (deliversAt === "step") return `queued · ${agentName} picks this up after its current step`;
  if (queued.waitsForTerminal) {
    return `queued · waiting for ${ownerName ? `${ownerName}'s` : "that"} terminal to go quiet`;
  }
  return `queued · ${agentName} picks this up when its turn ends`;
}

function deliveredLine({ via, ownerName }: Delivered): string {
  const whose = ownerName ? `${ownerName}'s` : "the";
  switch (via) {
    case "step":
      return "delivered mid-turn, after a tool call";
    case "idle":
      return `delivered while ${whose} terminal was idle`;
    case "stop":
      return "delivered at the end of a turn";
    case "prompt":
      return `delivered with ${whose} next prompt`;
  }
}
