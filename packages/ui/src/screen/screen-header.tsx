import type { ReactNode } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { PlaceIcon, type PlaceKind } from "../marks/place-icon.tsx";
import styles from "./screen-header.module.css";

export interface ScreenHeaderProps {
  /** Its glyph stands before the title. */
  place?: PlaceKind;
  /** Stands there instead of the glyph. */
  icon?: ReactNode;
  title: string;
  /** Shown on hover of the title, as the keys that lead here. */
  hint?: string;
  /** A count or a few words beside a list's title, or the name of the object on the page. */
  detail?: ReactNode;
  /** On an object's page: back to the list. */
  onTitle?: () => void;
  /** It stands below the title of an object's page. */
  isPart?: boolean;
  /** The screen's actions. */
  children?: ReactNode;
}

export function ScreenHeader(props: ScreenHeaderProps) {
  const { place, title, hint, detail, onTitle, isPart, children } = props;
  const { icon = place && <PlaceIcon kind={place} /> } = props;
  const Heading = isPart ? "h2" : "h1";
  const hasDetail = detail !== undefined && detail !== null;
  return (
    <header className={styles.header}>
      {onTitle ? (
        <PlainButton className={styles.back} onClick={onTitle}>
          {icon}
          {title}
        </PlainButton>
      ) : (
        <Heading className={styles.place} title={hint}>
          {icon}
          {title}
        </Heading>
      )}
      {hasDetail && onTitle && (
        <>
          <span className={styles.slash}>/</span>
          <h1 className={styles.page}>{detail}</h1>
        </>
      )}
      {hasDetail && !onTitle && <span className={styles.detail}>{detail}</span>}
      <span className={styles.space} />
      {children}
    </header>
  );
}
