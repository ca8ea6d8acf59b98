import { harnessOfAgent } from "@quillmere/schema/agent-stamp.ts";
import type { TailMessage } from "@quillmere/schema/procedures/terminal.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";

/** What was said, as lines for a person. Steps without a word are left out. */
export function conversation(
  messages: readonly TailMessage[],
  {
    person,
    names = {},
    agent,
  }: {
    /** What to call somebody whom `names` does not have. */
    person: string;
    names?: Readonly<Record<string, string>>;
    agent: string | null | undefined;
  },
): string[] {
  return messages.flatMap((message) => {
    const writer = names[message.actorPrincipalId ?? ""] ?? person;
    const speaker = message.role === "user" ? writer : agentName(message.agent ?? agent);
    return message.text ? [`${speaker}: ${message.text}`, ""] : [];
  });
}

/** An agent's name for people, from the stamp of a session or a message. */
export function agentName(stamp: string | null | undefined): string {
  return harnessById(harnessOfAgent(stamp))?.label ?? stamp ?? "Agent";
}
