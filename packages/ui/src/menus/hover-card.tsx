import { HoverCard as Card } from "radix-ui";
import type { ReactElement, ReactNode } from "react";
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
  return (
    <Card.Root openDelay={openDelay} closeDelay={closeDelay}>
      <Card.Trigger asChild>{trigger}</Card.Trigger>
      <Card.Portal>
        <Card.Content
          className={styles.popup}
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
