import { TextButton } from "../controls/button-link.tsx";
import { Badge } from "../controls/pill.tsx";
import type { NewSessionChoices } from "./choices.ts";
import styles from "./new-session.module.css";

export interface DraftStateProps {
  choices: NewSessionChoices;
  /** The issue's, once it is known. */
  brief?: string;
  onUseBrief: (brief: string) => void;
}

/** Who wrote the prompt, and the brief that could stand there instead. */
export function DraftState({ choices, brief, onUseBrief }: DraftStateProps) {
  const { source, wasDrafted, prompt } = choices;
  const offered = brief && brief !== prompt ? brief : undefined;
  if (!wasDrafted && !offered) return null;
  return (
    <div className={styles.draft}>
      {source === "brief" && <Badge>As the brief reads</Badge>}
      {source === "draft" && <Badge>Drafted by Quillmere</Badge>}
      {source === "person" && <span>Edited by you</span>}
      {offered && (
        <TextButton
          title="Put the issue's brief in the box, to read or edit before starting"
          onClick={() => onUseBrief(offered)}
        >
          {source === "person" ? "Replace with the brief" : "Use the brief"}
        </TextButton>
      )}
    </div>
  );
}
