import type { AgentQuestion } from "@quillmere/schema/events/runs.ts";
import type { AskAnswer } from "./agent.ts";
import { shownWords } from "./shown-text.ts";

interface Question {
  question: string;
  header?: string;
  options: readonly { label: string; description?: string }[];
  multiSelect?: boolean;
}

/** An agent's question as people read it. */
export function shownQuestion({ question, header, options, multiSelect }: Question): AgentQuestion {
  return {
    question: textOf(question),
    ...(header !== undefined && { header: shownWords(header, 120) }),
    options: options.slice(0, 8).map(({ label, description }) => ({
      label: shownLabel(label),
      ...(description !== undefined && { description: shownWords(description, 1000) }),
    })),
    multiSelect,
  };
}

export function shownLabel(label: string): string {
  return shownWords(label, 200);
}

/** What people said to a question: they know it by the words that they read. */
export function answerTo(question: string, { answers }: AskAnswer): string | undefined {
  return answers?.[textOf(question)];
}

function textOf(question: string): string {
  return shownWords(question, 2000);
}
