import type { AgentQuestion, AgentQuestionAnswers } from "@quillmere/schema/events/runs.ts";
import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import { useId } from "react";
import { PrimaryButton } from "../controls/button.tsx";
import { Chip } from "../controls/chip.tsx";
import { TextField } from "../controls/field.tsx";
import { answerOf, type Reply } from "../conversation/rows/question-answers.ts";
import { MAX_ANSWER } from "../conversation/rows/question-card.tsx";
import { useReplies } from "../conversation/rows/use-replies.ts";
import { Markdown } from "../markdown/markdown.tsx";
import styles from "./question-form.module.css";

export interface QuestionFormProps {
  requestId: string;
  questions: readonly AgentQuestion[];
  /** An answer is on its way. */
  isBusy: boolean;
  /** `onDone` once the answer stands: the words are then no draft any more. */
  onAnswer: (answers: AgentQuestionAnswers, onDone: () => void) => void;
}

/** An agent's questions, answered without leaving the page. */
export function QuestionForm({ requestId, questions, isBusy, onAnswer }: QuestionFormProps) {
  const { replies, setReply, forget } = useReplies(requestId, questions);
  const whole = answerOf(questions, replies);
  const send = () => {
    if (whole && !isBusy) onAnswer(whole.answers, forget);
  };
  return (
    <div className={styles.form}>
      {questions.map((question, index) => (
        <OneQuestion
          key={question.question}
          question={question}
          reply={replies[index]}
          isBusy={isBusy}
          onReply={(reply) => setReply(index, reply)}
          onEnter={send}
        />
      ))}
      <PrimaryButton className={styles.send} disabled={!whole || isBusy} onClick={send}>
        Answer
      </PrimaryButton>
    </div>
  );
}

interface OneQuestionProps {
  question: AgentQuestion;
  reply: Reply | undefined;
  isBusy: boolean;
  onReply: (reply: Reply) => void;
  onEnter: () => void;
}

function OneQuestion({ question, reply, isBusy, onReply, onEnter }: OneQuestionProps) {
  const { picked, typed } = reply ?? { picked: [], typed: "" };
  const { options, header } = question;
  const headingId = useId();
  return (
    <fieldset className={styles.question} aria-labelledby={headingId}>
      <h3 id={headingId}>
        <Markdown keepsLines text={question.question} className={styles.asked} />
      </h3>
      {options.length > 0 && (
        <fieldset aria-label={header || "Choices"} className={styles.options}>
          {options.map(({ label, description }) => (
            <Chip
              key={label}
              className={styles.option}
              pressed={picked.includes(label)}
              title={description}
              disabled={isBusy}
              onClick={() => onReply({ picked: pressed(picked, question, label), typed })}
            >
              {label}
            </Chip>
          ))}
        </fieldset>
      )}
      <TextField
        label={`Your own answer to: ${stripMarkdown(question.question)}`}
        placeholder={options.length > 0 ? "Or write your own answer" : "Write your answer"}
        maxLength={MAX_ANSWER}
        disabled={isBusy}
        value={typed}
        onValueChange={(words) => onReply({ picked, typed: words })}
        onEnter={onEnter}
      />
    </fieldset>
  );
}

/** The options chosen after a press on one. A second press takes it back. */
function pressed(
  picked: readonly string[],
  { multiSelect }: AgentQuestion,
  label: string,
): readonly string[] {
  if (picked.includes(label)) return picked.filter((one) => one !== label);
  return multiSelect ? [...picked, label] : [label];
}
