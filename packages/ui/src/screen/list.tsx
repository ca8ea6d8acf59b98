import type { ReactNode } from "react";
import { type LinkProps, UiLink } from "../links/link.tsx";
import styles from "./list.module.css";

export interface GroupHeaderProps {
  title: string;
  count?: ReactNode;
  /** What can be done with the whole group, at the right. */
  children?: ReactNode;
}

/** Stands above the rows of one group and stays in view while they scroll. */
export function GroupHeader({ title, count, children }: GroupHeaderProps) {
  return (
    <header className={styles.group}>
      <h2>{title}</h2>
      <span className={styles.count}>{count}</span>
      {children}
    </header>
  );
}

export interface ListRowProps extends LinkProps {
  /** The list's keys stand on it. */
  focused?: boolean;
  selected?: boolean;
}

/** One line of a list, all of it a link. */
export function ListRow({ focused, selected, className, ...rest }: ListRowProps) {
  return (
    <UiLink
      className={`${styles.row} ${className ?? ""}`}
      data-focused={focused ? "" : undefined}
      data-selected={selected ? "" : undefined}
      {...rest}
    />
  );
}
