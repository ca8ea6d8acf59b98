import { z } from "zod";

/** What a queued message waits for before the agent reads it. */
export const DeliveryWait = z.enum([
  "next_step",
  "next_tool_call",
  "quiet_terminal",
  "turn_end",
  "wake",
]);
export type DeliveryWait = z.infer<typeof DeliveryWait>;

/** Who sent a message that an agent posted, as far as the reader may see it. */
export const AgentSentBy = z.object({
  kind: z.literal("agent"),
  fromSession: z.boolean(),
  /** Null when the reader may not see the sending session. */
  session: z
    .object({
      sessionId: z.string(),
      entityId: z.string().nullable(),
      title: z.string().nullable(),
      agent: z.string().nullable(),
    })
    .nullable(),
});
export type AgentSentBy = z.infer<typeof AgentSentBy>;

export interface DeliveryNames {
  agentName: string;
  ownerName?: string | null;
  machineName?: string | null;
}

export function deliveryWaitLine(wait: DeliveryWait, names: DeliveryNames): string {
  const { agentName, ownerName, machineName } = names;
  switch (wait) {
    case "next_step":
      return `${agentName} reads this at its next step`;
    case "next_tool_call":
      return `${agentName} picks this up after its current step`;
    case "quiet_terminal":
      return `waiting for ${ownerName ? `${ownerName}'s` : "that"} terminal to go quiet`;
    case "turn_end":
      return `${agentName} picks this up when its turn ends`;
    case "wake":
      return `starting ${agentName} again on ${machineName || "its machine"}, it reads this first`;
  }
}

/** Names a message's sender, so that an agent's message never reads as if the person typed it. */
export function senderLabel(name: string | null | undefined, sentBy?: AgentSentBy | null): string {
  if (sentBy) return name ? `${name}'s agent` : "An agent";
  return name || "Teammate";
}

/** The line under an agent's message that says where it came from. */
export function sentFromLine(sentBy: AgentSentBy | null | undefined): string | undefined {
  if (sentBy?.session) return `from ${sentBy.session.title ?? "an untitled session"}`;
  return sentBy?.fromSession ? "from a session you can't see" : undefined;
}
