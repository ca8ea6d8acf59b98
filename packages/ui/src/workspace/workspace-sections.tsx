import { Check } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { isTextField } from "../keyboard/typing.ts";
import { PlaceIcon, type PlaceKind } from "../marks/place-icon.tsx";
import styles from "./workspace-sections.module.css";

export interface MenuItemProps {
  icon: ReactNode;
  label: string;
  /** A second, quiet line. */
  detail?: string;
  tooltip?: string;
  /** It is the one of several that holds now. */
  checked?: boolean;
  autoFocus?: boolean;
  onSelect: () => void;
}

export function MenuItem(props: MenuItemProps) {
  const { icon, label, detail, tooltip, checked, autoFocus, onSelect } = props;
  return (
    <PlainButton
      aria-current={checked || undefined}
      className={styles.item}
      data-menu-item
      title={tooltip}
      autoFocus={autoFocus}
      onClick={onSelect}
    >
      {icon}
      <span className={styles.words}>
        <span className={styles.label}>{label}</span>
        {detail && <span className={styles.detail}>{detail}</span>}
      </span>
      {checked && <Check size={14} />}
    </PlainButton>
  );
}

export interface WorkspaceMenuRow {
  key: string;
  name: string;
  icon: "personal" | "team" | "cloud";
  selected?: boolean;
  detail?: string;
  tooltip?: string;
  onSelect: () => void;
}

export interface WorkspaceMenuSection {
  key: string;
  label: string;
  rows: readonly WorkspaceMenuRow[];
}

export interface WorkspaceMenuSectionsProps {
  sections: readonly WorkspaceMenuSection[];
  note?: string;
}

/** The workspaces to choose from. A section without rows is left out. */
export function WorkspaceMenuSections({ sections, note }: WorkspaceMenuSectionsProps) {
  return (
    <>
      {sections
        .filter(({ rows }) => rows.length > 0)
        .map(({ key, label, rows }) => (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset groups the fields of a form
          <div key={key} role="group" aria-label={label}>
            <p className={styles.heading}>{label}</p>
            {rows.map(({ key, name, icon, selected, ...row }) => (
              <MenuItem
                key={key}
                label={name}
                icon={<PlaceIcon kind={PLACES[icon]} />}
                checked={selected}
                {...row}
              />
            ))}
          </div>
        ))}
      {note && <p className={styles.note}>{note}</p>}
    </>
  );
}

const PLACES = { personal: "machine", team: "team", cloud: "cloud" } as const satisfies Record<
  WorkspaceMenuRow["icon"],
  PlaceKind
>;

export const MenuSeparator = () => <hr className={styles.separator} />;

/**
 * The items of a panel that may hold a field too, which no `role="menu"` may: so they are buttons.
 * Arrow keys move between them, as Tab does.
 */
export function MenuItems({ label, children }: { label: string; children: ReactNode }) {
  const menu = useRef<HTMLDivElement>(null);
  // An item that goes while the menu is open takes the focus with it.
  useLayoutEffect(() => {
    if (menu.current && document.activeElement === document.body) itemsOf(menu.current)[0]?.focus();
  });
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset groups the fields of a form
    <div
      ref={menu}
      role="group"
      aria-label={label}
      className={styles.menu}
      data-tooltips="beside"
      onKeyDown={moveByKey}
    >
      {children}
    </div>
  );
}

const itemsOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLElement>("[data-menu-item]")];

function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  if (isTextField(event.target)) return;
  const items = itemsOf(event.currentTarget);
  const at = items.findIndex((item) => item.matches(":focus"));
  const next = {
    ArrowDown: (at + 1) % items.length,
    ArrowUp: Math.max(at, 0) - 1,
    Home: 0,
    End: -1,
  }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  items.at(next)?.focus();
}
