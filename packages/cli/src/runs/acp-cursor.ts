import { randomUUID } from "node:crypto";
import type { PermissionOption } from "@quillmere/schema/events/runs.ts";
import { z } from "zod";
import { type AskAnswer, DECIDE } from "./agent.ts";
import type { AgentRequest } from "./agent-request.ts";
import { answerTo, shownLabel, shownQuestion } from "./shown-question.ts";
import { shownPlan } from "./shown-text.ts";

const toolCallId = z.string().catch(() => randomUUID());
const Questions = z.object({
  toolCallId,
  questions: z
    .array(
      z.object({
        id: z.string(),
        prompt: z.string().min(1),
        options: z.array(z.object({ id: z.string(), label: z.string().min(1) })),
        allowMultiple: z.boolean().optional(),
      }),
    )
    .min(1)
    .max(4),
});
type Question = z.infer<typeof Questions>["questions"][number];

const UNREADABLE = "(This plan cannot be shown.)";

/** Read whatever it holds: a plan whose request is refused counts as accepted. */
const Plan = z
  .object({
    toolCallId,
    overview: z.string().catch(""),
    plan: z.string().min(1).catch(UNREADABLE),
  })
  .catch(() => ({ toolCallId: randomUUID(), overview: "", plan: UNREADABLE }));

const YES: PermissionOption = { id: "allow_once", label: "Allow once", kind: "allow_once" };
const NO: PermissionOption = { id: "deny", label: "Deny", kind: "deny" };

/** Cursor asks these beside the protocol. */
export const CURSOR_REQUESTS = new Map([
  ["cursor/ask_question", questionRequest],
  ["cursor/create_plan", planRequest],
]);

function questionRequest(params: unknown): AgentRequest | undefined {
  const asked = Questions.safeParse(params).data;
  if (!asked) return undefined;
  const { toolCallId: requestId, questions } = asked;
  const shown = questions.map(({ prompt, options, allowMultiple }) =>
    shownQuestion({
      question: prompt,
      options: options.map(({ label }) => ({ label })),
      multiSelect: allowMultiple,
    }),
  );
  return {
    ask: {
      shown: { requestId, tool: "AskQuestion", options: [YES, NO], questions: shown },
      isQuestion: true,
      closing: NO.id,
    },
    reply: (answer) => outcome(answeredWith(questions, answer)),
  };
}

function answeredWith(questions: readonly Question[], answer: AskAnswer | undefined): object {
  if (!answer) return { outcome: "cancelled" };
  if (answer.optionId === DECIDE.optionId) {
    return { outcome: "skipped", reason: "Nobody answers here. Decide yourself, and say how." };
  }
  const said = questions.map(({ prompt }) => answerTo(prompt, answer) ?? "");
  const picked = questions.map(({ id, options }, place) => ({
    questionId: id,
    selectedOptionIds: options.filter(isIn(said[place] ?? "")).map((option) => option.id),
  }));
  if (picked.every(({ selectedOptionIds }) => selectedOptionIds.length > 0)) {
    return { outcome: "answered", answers: picked };
  }
  // The person's own words fit none of the options.
  const pairs = questions.map(({ prompt }, place) => `${prompt} ${said[place] || "No answer."}`);
  return { outcome: "skipped", reason: pairs.join("\n") };
}

/** Several labels come as one text, joined with ", ". */
function isIn(said: string) {
  return ({ label }: { label: string }) => [said, ...said.split(", ")].includes(shownLabel(label));
}

function planRequest(params: unknown): AgentRequest {
  const { toolCallId: requestId, overview, plan } = Plan.parse(params);
  const text = [overview, plan].filter(Boolean).join("\n\n");
  return {
    ask: {
      shown: {
        requestId,
        tool: "CreatePlan",
        options: [YES, NO],
        plan: shownPlan(text),
      },
      isQuestion: false,
      closing: "cancel",
    },
    reply: (answer) => {
      if (!answer) return outcome({ outcome: "cancelled" });
      if (answer.optionId === "approve") return outcome({ outcome: "accepted" });
      const reason = Object.values(answer.answers ?? {}).join("\n");
      return outcome({ outcome: "rejected", ...(reason && { reason }) });
    },
  };
}

function outcome(told: object): object {
  return { outcome: told };
}
