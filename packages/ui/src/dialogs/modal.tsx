import { FocusScope } from "radix-ui/internal";
import { type ReactNode, useEffect, useEffectEvent, useId } from "react";
import { createPortal } from "react-dom";
import { isComposing } from "../keyboard/typing.ts";
import { useLayer } from "../keyboard/use-layer.ts";
import styles from "./modal.module.css";

export interface ModalProps {
  /** Names it for assistive technology. */
  label: string;
  onClose: () => void;
  /** In px. */
  width: number;
  /** Near the top when it takes typing, centred when it only asks. */
  place?: "top" | "centre";
  /** A sheet lies over dialogs. */
  layer?: "dialog" | "sheet";
  testId?: string;
  children: ReactNode;
}

/**
 * A panel over the dimmed window. It has the keyboard while it is drawn and gives the focus back when
 * it goes. Escape closes it only if nothing in it took the key: a list, a field that is left first.
 */
export function Modal(props: ModalProps) {
  const { label, onClose, width, place = "top", layer = "dialog", testId, children } = props;
  const { panel, giveFocusBack } = useLayer();
  useEscape(onClose);
  return createPortal(
    <div
      className={styles.scrim}
      data-place={place}
      data-layer={layer}
      onPointerDown={(event) => {
        if (event.target === event.currentTarget) onClose();
      }}
    >
      <FocusScope.Root
        asChild
        loop
        onMountAutoFocus={(event) => {
          event.preventDefault();
          if (panel.current) focusFirst(panel.current);
        }}
        onUnmountAutoFocus={(event) => {
          event.preventDefault();
          giveFocusBack();
        }}
      >
        <div
          ref={panel}
          role="dialog"
          aria-modal="true"
          aria-label={label}
          className={styles.panel}
          style={{ width }}
          data-testid={testId}
        >
          {children}
        </div>
      </FocusScope.Root>
    </div>,
    document.body,
  );
}

/** Where a dialog begins: at its first field, else its first button, else the text that scrolls. */
const BEGINNINGS = [
  ":is(input, textarea, select):enabled:not([aria-disabled='true'])",
  "button, a[href]",
  "[tabindex='0']",
];

function focusFirst(panel: HTMLElement): void {
  const found = BEGINNINGS.map((kind) => panel.querySelector<HTMLElement>(kind));
  (found.find(Boolean) ?? panel).focus({ preventScroll: true });
}

/** The dialogs on screen, the upper ones last. */
const stack: string[] = [];

function useEscape(onClose: () => void): void {
  const id = useId();
  const close = useEffectEvent((event: KeyboardEvent) => {
    const isMine = event.key === "Escape" && !event.defaultPrevented && !isComposing(event);
    if (!isMine || stack.at(-1) !== id) return;
    event.preventDefault();
    onClose();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => close(event);
    stack.push(id);
    document.addEventListener("keydown", listen);
    return () => {
      stack.splice(stack.indexOf(id), 1);
      document.removeEventListener("keydown", listen);
    };
  }, [id]);
}
