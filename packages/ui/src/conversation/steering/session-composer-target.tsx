import { PlainButton } from "../../controls/plain-button.tsx";
import styles from "./composer-target.module.css";
import {
  effectiveTarget,
  type MessageTarget,
  type ReachFacts,
  reachLine,
  reachState,
} from "./composer-target.ts";

const CHOICES = [
  ["agent", "To the agent"],
  ["room", "To the room"],
] as const;

export interface SessionComposerTargetProps {
  facts: ReachFacts;
  target: MessageTarget;
  onTarget: (target: MessageTarget) => void;
}

/** Where the message being written will go, and when it will be read. */
export function SessionComposerTarget({ facts, target, onTarget }: SessionComposerTargetProps) {
  const chosen = effectiveTarget(facts, target);
  const { text, isOwnLine = false } = reachLine(facts, chosen);
  return (
    <div className={styles.target}>
      {!reachState(facts).roomOnly &&
        CHOICES.map(([choice, words]) => (
          <PlainButton
            key={choice}
            className={styles.choice}
            aria-pressed={choice === chosen}
            // Who is writing goes on writing.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onTarget(choice)}
          >
            {words}
          </PlainButton>
        ))}
      <p className={styles.line} data-own={isOwnLine}>
        {text}
      </p>
    </div>
  );
}
