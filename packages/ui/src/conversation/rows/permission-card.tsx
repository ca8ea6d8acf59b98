import type { PermissionOption, PermissionOptionKind } from "@quillmere/schema/events/runs.ts";
import { ShieldQuestionMark } from "lucide-react";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../controls/button.tsx";
import { useAimedPress } from "../../controls/use-aimed-press.ts";
import { IS_ANSWER } from "../../keyboard/answer-keys.ts";
import type { PermissionItem } from "../fold/item.ts";
import { useSend } from "../steering/use-send.ts";
import styles from "./ask-card.module.css";
import { AskCard, answeredBy, NOBODY_ANSWERED, OTHERS_MAY_ANSWER } from "./ask-card.tsx";
import { AskDetail } from "./ask-detail.tsx";
import { spokenAsk } from "./folded-detail.ts";

const ORDER: Record<PermissionOptionKind, number> = { allow_once: 0, allow_always: 1, deny: 2 };

export interface PermissionCardProps {
  item: PermissionItem;
  nameOf?: (principalId: string) => string | undefined;
  /** Done once the answer stands; fails with the sentence to show. */
  onAnswer?: (requestId: string, optionId: string) => Promise<unknown>;
}

export const askTitle = ({ title, tool }: Pick<PermissionItem, "title" | "tool">): string =>
  title || `Allow ${tool}?`;

/** Whether the agent may use a tool. */
export function PermissionCard({ item, nameOf, onAnswer }: PermissionCardProps) {
  const { requestId, detail, patterns, state, answer } = item;
  const title = askTitle(item);
  const sending = useSend();
  const { isBusy, send } = sending;
  const [sent, setSent] = useState<string>();
  const isOpen = state === "open";
  const options = item.options.toSorted((one, other) => ORDER[one.kind] - ORDER[other.kind]);
  const answererId = answer?.actorPrincipalId;
  const choose = (optionId: string) => {
    if (!onAnswer) return;
    setSent(optionId);
    send(() => onAnswer(requestId, optionId), "Could not send the answer. Try again.");
  };
  return (
    <AskCard
      label="Permission request"
      icon={ShieldQuestionMark}
      title={title}
      isOpen={isOpen}
      ending={state === "expired" ? "Expired" : "Answered"}
      sending={sending}
    >
      {detail && <AskDetail text={detail} />}
      {patterns.length > 0 && (
        <ul className={styles.patterns}>
          {patterns.map((pattern) => (
            <li key={pattern}>{pattern}</li>
          ))}
        </ul>
      )}
      {isOpen && onAnswer && options.length > 0 && (
        <div className={styles.buttons}>
          {options.map((option) => (
            <Option
              key={option.id}
              option={option}
              asked={spokenAsk(title, detail)}
              disabled={isBusy}
              isSending={isBusy && sent === option.id}
              onChoose={() => choose(option.id)}
            />
          ))}
        </div>
      )}
      {isOpen && !onAnswer && <p className={styles.fact}>{OTHERS_MAY_ANSWER}</p>}
      {answer && (
        <p>
          {answer.label}
          <span className={styles.fact}>{answererId && answeredBy(nameOf?.(answererId))}</span>
        </p>
      )}
      {state === "expired" && <p className={styles.fact}>{NOBODY_ANSWERED}</p>}
    </AskCard>
  );
}

interface OptionProps {
  option: PermissionOption;
  /** What it answers. */
  asked: string;
  disabled: boolean;
  isSending: boolean;
  onChoose: () => void;
}

function Option({ option, asked, disabled, isSending, onChoose }: OptionProps) {
  const Button = option.kind === "allow_once" ? PrimaryButton : SecondaryButton;
  const press = useAimedPress(onChoose);
  return (
    <Button
      aria-description={asked}
      disabled={disabled}
      aria-busy={isSending}
      {...IS_ANSWER}
      {...press}
    >
      {option.label}
    </Button>
  );
}
