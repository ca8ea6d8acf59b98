import type { AgentQuestionAnswers } from "@quillmere/schema/events/runs.ts";

/** Answers a request of the agent. Done once it stands; fails with the sentence to show. */
export type AnswerPermission = (
  requestId: string,
  optionId: string,
  answers?: AgentQuestionAnswers,
) => Promise<unknown>;
