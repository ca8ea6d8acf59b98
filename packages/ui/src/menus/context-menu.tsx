import { ContextMenu } from "radix-ui";
import type { MouseEvent, ReactNode } from "react";
import type { MenuEntry } from "./entries.ts";
import { MenuPanel } from "./menu-entries.tsx";

export interface ContextMenuAreaProps {
  entries: readonly MenuEntry[];
  /** Names the menu for assistive technology. */
  label: string;
  className?: string;
  /** Of the menu, in px. */
  width?: number;
  /**
   * Called as the right click arrives, before the menu opens: a list selects the row first. A click
   * whose default is prevented opens none.
   */
  onOpen?: (click: MouseEvent) => void;
  children: ReactNode;
}

/** A right click anywhere in it opens the menu at the pointer. */
export function ContextMenuArea(props: ContextMenuAreaProps) {
  const { entries, label, className, width, onOpen, children } = props;
  return (
    <ContextMenu.Root>
      <ContextMenu.Trigger asChild onContextMenu={onOpen}>
        <div className={className}>{children}</div>
      </ContextMenu.Trigger>
      <ContextMenu.Portal>
        <MenuPanel parts={ContextMenu} entries={entries} aria-label={label} style={{ width }} />
      </ContextMenu.Portal>
    </ContextMenu.Root>
  );
}
