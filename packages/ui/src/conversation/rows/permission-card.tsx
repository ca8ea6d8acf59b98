import type { PermissionOptionKind } from "@quillmere/schema/events/runs.ts";
import { ShieldQuestionMark } from "lucide-react";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../controls/button.tsx";
import type { PermissionItem } from "../fold/item.ts";
import { useSend } from "../steering/use-send.ts";
import styles from "./ask-card.module.css";
import { AskCard, NOBODY_ANSWERED, OTHERS_MAY_ANSWER } from "./ask-card.tsx";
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
  const name = answer?.actorPrincipalId && nameOf?.(answer.actorPrincipalId);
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
          {options.map(({ id, label, kind }) => {
            const Button = kind === "allow_once" ? PrimaryButton : SecondaryButton;
            const choose = () => {
              setSent(id);
              send(() => onAnswer(requestId, id), "Could not send the answer. Try again.");
            };
            return (
              <Button
                key={id}
                aria-description={spokenAsk(title, detail)}
                disabled={isBusy}
                aria-busy={isBusy && sent === id}
                onClick={choose}
              >
                {label}
              </Button>
            );
          })}
        </div>
      )}
      {isOpen && !onAnswer && <p className={styles.fact}>{OTHERS_MAY_ANSWER}</p>}
      {answer && (
        <p>
          {answer.label}
          {name && <span className={styles.fact}>, answered by {name}</span>}
        </p>
      )}
      {state === "expired" && <p className={styles.fact}>{NOBODY_ANSWERED}</p>}
    </AskCard>
  );
}
