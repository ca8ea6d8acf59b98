import { HoverCard as Card } from "radix-ui";
import { type FocusEvent, type ReactElement, type ReactNode, useState } from "react";
import styles from "./menu.module.css";

export interface HoverCardProps {
  /** The element to rest the pointer on. */
  trigger: ReactElement;
  /** In ms. */
  openDelay?: number;
  /** In ms. */
  closeDelay?: number;
  side?: "top" | "bottom";
  /** The edge of the trigger that the card lines up with. */
  align?: "start" | "end";
  children: ReactNode;
}

/** More about what the pointer rests on. What happens in the card stays in the card. */
export function HoverCard(props: HoverCardProps) {
  const { trigger, openDelay = 500, closeDelay = 150, side, align = "start" } = props;
  const [isByKeys, setByKeys] = useState(false);
  const focus = (event: FocusEvent) => {
    const isOfKeys = event.currentTarget.matches(":focus-visible");
    setByKeys(isOfKeys);
    // The focus that a press brings is no wish to read more.
    if (!isOfKeys) event.preventDefault();
  };
  return (
    <Card.Root openDelay={openDelay} closeDelay={closeDelay}>
      <Card.Trigger asChild onFocus={focus} onPointerEnter={() => setByKeys(false)}>
        {trigger}
      </Card.Trigger>
      <Card.Portal>
        <Card.Content
          className={styles.popup}
          data-by-keys={isByKeys || undefined}
          side={side}
          align={align}
          sideOffset={6}
          collisionPadding={8}
          onClick={(event) => event.stopPropagation()}
          onPointerDown={(event) => event.stopPropagation()}
        >
          {props.children}
        </Card.Content>
      </Card.Portal>
    </Card.Root>
  );
}
