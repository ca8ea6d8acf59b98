import type { ReactNode } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { countLabel } from "../format/text.ts";
import { SideReadRetry } from "../screen/side-read.tsx";
import type { ReadStatus } from "./home-model.ts";
import styles from "./section.module.css";

export interface SectionProps {
  title: string;
  /** Left out while it is not known. */
  count?: number;
  /** There may be more. */
  isCut?: boolean;
  /** What stands here waits for the reader. */
  waits?: boolean;
  footer?: ReactNode;
  children: ReactNode;
}

/** One list of Home under its heading. */
export function Section({
  title,
  count = 0,
  isCut = false,
  waits,
  footer,
  children,
}: SectionProps) {
  return (
    <section aria-label={title} className={styles.section} data-tone={waits ? "wait" : undefined}>
      <h2 className={styles.title}>
        {title}
        {count > 0 && <span className={styles.count}>{countLabel(count, !isCut)}</span>}
      </h2>
      {children}
      {footer && <div className={styles.footer}>{footer}</div>}
    </section>
  );
}

/** Rows that are still on their way. */
export function Skeleton() {
  return (
    <ul className={styles.skeleton} aria-busy="true">
      {[46, 34, 40].map((width) => (
        <li key={width}>
          <i />
          <i style={{ width: `${width}%` }} />
        </li>
      ))}
    </ul>
  );
}

export function SeeAll({ place, onClick }: { place: string; onClick: () => void }) {
  return (
    <SecondaryButton size="small" onClick={onClick}>
      See all in {place}
    </SecondaryButton>
  );
}

export function Empty({ children }: { children: ReactNode }) {
  return <p className={styles.empty}>{children}</p>;
}

export interface NoRowsProps {
  status: ReadStatus;
  /** What did not load. */
  failed: string;
  onRetry: () => void;
  /** What to say once it is known that there is nothing. */
  children: ReactNode;
}

/** In place of rows: they are still read, could not be read, or there are none. */
export function NoRows({ status, failed, onRetry, children }: NoRowsProps) {
  if (status === "loading") return <Skeleton />;
  if (status === "error") return <SideReadRetry label={failed} onRetry={onRetry} />;
  return <Empty>{children}</Empty>;
}
