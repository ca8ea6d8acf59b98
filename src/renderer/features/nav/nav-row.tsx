import { PlainButton } from "@quillmere/ui/controls/plain-button.tsx";
import { PlaceIcon, type PlaceKind } from "@quillmere/ui/marks/place-icon.tsx";
import { ChevronRight } from "lucide-react";
import type { MouseEvent, ReactNode } from "react";
import styles from "./nav.module.css";

export interface NavRowProps {
  icon: PlaceKind;
  label: string;
  /** At the right: a count, or the keys that lead there. */
  hint?: ReactNode;
  active?: boolean;
  /** Inside More. */
  indented?: boolean;
  /** Given, the row opens and shuts what is below it. */
  expanded?: boolean;
  /** A press of the middle button counts too. */
  onClick: (event: MouseEvent) => void;
}

export function NavRow(props: NavRowProps) {
  const { icon, label, hint, active, indented, expanded, onClick } = props;
  return (
    <PlainButton
      className={styles.row}
      data-indented={indented || undefined}
      aria-current={active ? "page" : undefined}
      aria-expanded={expanded}
      onClick={onClick}
      onAuxClick={(event) => {
        if (event.button === 1) onClick(event);
      }}
    >
      <span className={styles.icon}>
        <PlaceIcon kind={icon} />
      </span>
      <span className={styles.label}>{label}</span>
      {hint}
      {expanded !== undefined && <ChevronRight size={14} className={styles.chevron} />}
    </PlainButton>
  );
}
