import { type ReactNode, useId } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { UiLink } from "../links/link.tsx";
import styles from "./settings.module.css";

export interface SettingsSectionBlockProps {
  title: string;
  /** Follows the title in a faint ink: "5 of 6 done". */
  count?: ReactNode;
  detail?: string;
  /** Stands at the right of the title. */
  action?: ReactNode;
  testId?: string;
  children: ReactNode;
}

/** A part of a page under its heading, in the settings and wherever pages are built alike. */
export function SettingsSectionBlock(props: SettingsSectionBlockProps) {
  const { title, count, detail, action, testId, children } = props;
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className={styles.section} data-testid={testId}>
      <header className={styles.heading}>
        <h2 id={titleId}>{title}</h2>
        {count !== undefined && <span className={styles.headingCount}>{count}</span>}
        {action && <div className={styles.headingAction}>{action}</div>}
        {detail && <p className={styles.quiet}>{detail}</p>}
      </header>
      {children}
    </section>
  );
}

/** A bordered list of rows. With `menus`, what a row opens may reach past its edge. */
export function SettingsRows({
  menus = false,
  children,
}: {
  menus?: boolean;
  children: ReactNode;
}) {
  return (
    <div className={styles.rows} data-clipped={menus ? undefined : ""}>
      {children}
    </div>
  );
}

export interface SettingsRowProps {
  title: ReactNode;
  detail?: ReactNode;
  testId?: string;
  /** The value or the control, at the right. */
  children?: ReactNode;
}

export function SettingsRow({ title, detail, testId, children }: SettingsRowProps) {
  return (
    <div className={styles.row} data-testid={testId}>
      <div className={styles.words}>
        <p>{title}</p>
        {detail && <p className={styles.quiet}>{detail}</p>}
      </div>
      {children && <div className={styles.control}>{children}</div>}
    </div>
  );
}

export interface SettingsLinkRowProps {
  href: string;
  title: string;
  detail?: string;
  testId?: string;
}

export function SettingsLinkRow({ href, title, detail, testId }: SettingsLinkRowProps) {
  return (
    <UiLink href={href} className={styles.link} data-testid={testId}>
      <span className={styles.words}>{title}</span>
      {detail && <span className={styles.quiet}>{detail}</span>}
    </UiLink>
  );
}

export interface SettingsSwitchProps {
  on: boolean;
  onChange: (on: boolean) => void;
  label: string;
  disabled?: boolean;
  testId?: string;
}

export function SettingsSwitch({ on, onChange, label, disabled, testId }: SettingsSwitchProps) {
  return (
    <PlainButton
      role="switch"
      aria-checked={on}
      aria-label={label}
      disabled={disabled}
      className={styles.switch}
      testId={testId}
      onClick={() => onChange(!on)}
    />
  );
}

export interface SettingsEmptyProps {
  title: string;
  body: string;
  children?: ReactNode;
}

export function SettingsEmpty({ title, body, children }: SettingsEmptyProps) {
  return (
    <div className={styles.empty}>
      <strong>{title}</strong>
      <p>{body}</p>
      {children}
    </div>
  );
}
