import { X } from "lucide-react";
import { type ComponentProps, type FocusEvent, type ReactNode, useRef } from "react";
import { createPortal } from "react-dom";
import { IconButton } from "../controls/icon-button.tsx";
import { useLostFocus } from "../keyboard/lost-focus.ts";
import styles from "./corner-card.module.css";

export interface CornerCardProps extends ComponentProps<"section"> {
  /** Names it for assistive technology. */
  label: string;
  icon?: ReactNode;
  /** Given, a button closes the card. */
  onClose?: () => void;
  testId?: string;
}

/** Says something once, in the window's corner. Several stand above each other. */
export function CornerCard(props: CornerCardProps) {
  const { label, icon, onClose, testId, className, children, ...rest } = props;
  return createPortal(
    <section
      aria-label={label}
      className={`${styles.card} ${className ?? ""}`}
      data-testid={testId}
      {...useFocusGivenBack()}
      {...rest}
    >
      {icon}
      <div>{children}</div>
      {onClose && (
        <IconButton
          size="small"
          label="Close"
          testId={testId && `${testId}-close`}
          onClick={onClose}
        >
          <X />
        </IconButton>
      )}
    </section>,
    corner(),
  );
}

/** A card that goes with the focus in it leaves it where it was before. */
function useFocusGivenBack() {
  const ref = useRef<HTMLElement>(null);
  const before = useRef<EventTarget>(null);
  useLostFocus(ref, () => {
    if (before.current instanceof HTMLElement) before.current.focus();
  });
  const onFocus = ({ currentTarget, relatedTarget }: FocusEvent) => {
    if (!currentTarget.contains(relatedTarget)) before.current = relatedTarget;
  };
  return { ref, onFocus };
}

let shared: HTMLElement | undefined;

/** Made with the first card: the cards come from different parts of the window. */
function corner(): HTMLElement {
  if (shared && document.body.contains(shared)) return shared;
  shared = document.body.appendChild(document.createElement("div"));
  shared.className = styles.corner ?? "";
  return shared;
}
