import { Check, ChevronRight } from "lucide-react";
import type { ContextMenu, DropdownMenu } from "radix-ui";
import { type ComponentProps, createContext, useContext, useRef, useState } from "react";
import { useLayer } from "../keyboard/use-layer.ts";
import {
  isAction,
  isSubmenu,
  type MenuAction,
  type MenuEntry,
  type MenuSubmenu,
} from "./entries.ts";
import styles from "./menu.module.css";

/** Both kinds of menu have the same parts under the same names. */
type MenuParts = typeof ContextMenu | typeof DropdownMenu;

interface OpenMenu {
  parts: MenuParts;
  /** Runs an action once the menu is gone. */
  choose: (run: () => void) => void;
}

const OpenMenuContext = createContext<OpenMenu | undefined>(undefined);

function useOpenMenu(): OpenMenu {
  const menu = useContext(OpenMenuContext);
  if (!menu) throw new Error("Entries stand only in a menu.");
  return menu;
}

export interface MenuPanelProps extends ComponentProps<typeof DropdownMenu.Content> {
  parts: MenuParts;
  entries: readonly MenuEntry[];
}

/**
 * An open menu. What is chosen runs after the menu has given the focus back, so that an action can
 * take it, for a dialog or a name to edit.
 */
export function MenuPanel({ parts, entries, ...rest }: MenuPanelProps) {
  const { panel, giveFocusBack } = useLayer();
  const chosen = useRef<() => void>(undefined);
  const choose = (run: () => void) => {
    chosen.current = run;
  };
  return (
    <parts.Content
      className={`${styles.popup} ${styles.list}`}
      collisionPadding={8}
      onCloseAutoFocus={(event) => {
        event.preventDefault();
        giveFocusBack();
        chosen.current?.();
      }}
      {...rest}
      ref={panel} // last, for the portal hands one down too
    >
      <OpenMenuContext value={{ parts, choose }}>
        <Entries entries={entries} />
      </OpenMenuContext>
    </parts.Content>
  );
}

function Entries({ entries }: { entries: readonly MenuEntry[] }) {
  return entries.map((entry, index) => <Entry key={index} entry={entry} />);
}

function Entry({ entry }: { entry: MenuEntry }) {
  const { parts } = useOpenMenu();
  if (entry === "separator") return <parts.Separator className={styles.separator} />;
  if (isAction(entry)) return <ActionItem action={entry} />;
  if (isSubmenu(entry)) return <SubmenuItem entry={entry} />;
  return <p className={styles.note}>{entry.note}</p>;
}

function ActionItem({ action }: { action: MenuAction }) {
  const { parts, choose } = useOpenMenu();
  return (
    <parts.Item
      className={styles.item}
      data-tone={action.danger ? "danger" : undefined}
      data-testid={action.testId}
      disabled={action.disabled}
      onSelect={() => choose(action.onSelect)}
    >
      {action.icon}
      <span className={styles.label}>{action.label}</span>
      {action.keys && <span className={styles.keys}>{action.keys}</span>}
      {action.checked && <Check size={14} role="img" aria-label="Current" />}
    </parts.Item>
  );
}

function SubmenuItem({ entry }: { entry: MenuSubmenu }) {
  const { parts } = useOpenMenu();
  const [isOpen, setOpen] = useState(false);
  const row = useRef<HTMLDivElement>(null);
  return (
    <parts.Sub open={isOpen} onOpenChange={setOpen}>
      <parts.SubTrigger ref={row} className={styles.item} data-testid={entry.testId}>
        {entry.icon}
        <span className={styles.label}>{entry.label}</span>
        <ChevronRight size={14} />
      </parts.SubTrigger>
      <parts.Portal>
        <parts.SubContent
          className={`${styles.popup} ${styles.list} ${styles.submenu}`}
          // The menu's edge is 4 away from the row.
          sideOffset={8}
          alignOffset={-4}
          collisionPadding={8}
          onEscapeKeyDown={(event) => {
            // Else the whole menu closed with it.
            event.preventDefault();
            setOpen(false);
            row.current?.focus();
          }}
        >
          <Entries entries={entry.submenu} />
        </parts.SubContent>
      </parts.Portal>
    </parts.Sub>
  );
}
