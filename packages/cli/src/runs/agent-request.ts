import type { AgentAsk, AskAnswer } from "./agent.ts";

/** What an agent asks of people in a request of its protocol. */
export interface AgentRequest {
  ask: AgentAsk;
  /** What the agent hears of their answer; of none when it was interrupted. */
  reply(answer: AskAnswer | undefined): object;
  /** What it is told of their answer besides, as soon as it listens. */
  note?(answer: AskAnswer): string | undefined;
}
