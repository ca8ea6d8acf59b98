import { X } from "lucide-react";
import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { IconButton } from "../controls/icon-button.tsx";
import styles from "./corner-card.module.css";

export interface CornerCardProps {
  /** Names it for assistive technology. */
  label: string;
  icon?: ReactNode;
  /** Given, a button closes the card. */
  onClose?: () => void;
  testId?: string;
  children: ReactNode;
}

/** Says something once, in the window's corner. Several stand above each other. */
export function CornerCard({ label, icon, onClose, testId, children }: CornerCardProps) {
  return createPortal(
    <section aria-label={label} className={styles.card} data-testid={testId}>
      {icon}
      <div>{children}</div>
      {onClose && (
        <IconButton size="small" label="Close" onClick={onClose}>
          <X strokeWidth={1.75} aria-hidden />
        </IconButton>
      )}
    </section>,
    corner(),
  );
}

let shared: HTMLElement | undefined;

/** Made with the first card: the cards come from different parts of the window. */
function corner(): HTMLElement {
  shared ??= document.body.appendChild(document.createElement("div"));
  shared.className = styles.corner ?? "";
  return shared;
}
