import { type LinkProps, UiLink } from "../links/link.tsx";
import styles from "./button.module.css";
import plain from "./plain-button.module.css";

/** A link to another place of the app that looks like a secondary button. */
export function SecondaryLink({ className, ...rest }: LinkProps) {
  return (
    <UiLink
      className={`${plain.plain} ${styles.button} ${className ?? ""}`}
      data-tone="secondary"
      {...rest}
    />
  );
}
