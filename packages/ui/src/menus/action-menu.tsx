import { DropdownMenu } from "radix-ui";
import type { ReactElement, ReactNode } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import type { MenuEntry } from "./entries.ts";
import { MenuPanel } from "./menu-entries.tsx";

export interface ActionMenuProps {
  entries: readonly MenuEntry[];
  /** The button that opens it. */
  trigger: ReactElement;
  align?: "start" | "end";
  /** Where the button's words don't name the menu. */
  label?: string;
}

/** A menu under its button. */
export function ActionMenu({ entries, trigger, align = "start", label }: ActionMenuProps) {
  const name = label && { "aria-label": label, "aria-labelledby": undefined };
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <MenuPanel parts={DropdownMenu} {...{ entries, align, ...name }} sideOffset={4} />
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

export interface ActionMenuButtonProps {
  entries: readonly MenuEntry[];
  label: string;
  className?: string;
  testId?: string;
  children: ReactNode;
}

/** A plain button that opens the entries below itself. */
export function ActionMenuButton(props: ActionMenuButtonProps) {
  const { entries, label, className, testId, children } = props;
  return (
    <ActionMenu
      entries={entries}
      trigger={
        <PlainButton aria-label={label} title={label} className={className} testId={testId}>
          {children}
        </PlainButton>
      }
    />
  );
}
