import { agentIdentity } from "../../../marks/agents.ts";
import { PlaceIcon } from "../../../marks/place-icon.tsx";
import styles from "./picker.module.css";
import type { RefChoice } from "./ref-search.ts";

export interface RefRowProps {
  id: string;
  choice: RefChoice;
  isActive: boolean;
  /** Sessions name their agent. */
  hasDetail?: boolean;
  onHover: () => void;
  onPick: () => void;
}

/** An issue or a session to choose. The keys belong to the text box that the list stands under. */
export function RefRow({ id, choice, isActive, hasDetail, onHover, onPick }: RefRowProps) {
  const { kind, label, detail } = choice;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text box has the keys
    <div
      id={id}
      role="option"
      tabIndex={-1}
      className={styles.row}
      aria-selected={isActive}
      onPointerMove={onHover}
      onClick={onPick}
    >
      <PlaceIcon kind={kind === "issue" ? "issues" : "sessions"} />
      {kind === "issue" && <code>{detail}</code>}
      <span>{label}</span>
      {kind === "session" && hasDetail && detail && <small>{agentIdentity(detail).name}</small>}
    </div>
  );
}
