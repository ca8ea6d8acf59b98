import { type LinkProps, UiLink } from "../links/link.tsx";
import styles from "./button.module.css";
import plain from "./plain-button.module.css";
import { PlainButton, type PlainButtonProps } from "./plain-button.tsx";

export interface ButtonLinkProps extends LinkProps {
  /** 24 or 32 high instead of 28. */
  size?: "small" | "setup";
}

/** Links to other places of the app that look like buttons. */
export const SecondaryLink = (props: ButtonLinkProps) => <ButtonLink tone="secondary" {...props} />;

export const PrimaryLink = (props: ButtonLinkProps) => <ButtonLink tone="primary" {...props} />;

export const QuietLink = (props: ButtonLinkProps) => <ButtonLink tone="quiet" {...props} />;

function ButtonLink({ tone, size, className, ...rest }: ButtonLinkProps & { tone: string }) {
  return (
    <UiLink
      className={`${plain.plain} ${styles.button} ${className ?? ""}`}
      data-tone={tone}
      data-size={size}
      {...rest}
    />
  );
}

export interface TextButtonProps extends PlainButtonProps {
  /** In a note: it stands back behind the page's own actions. */
  quiet?: boolean;
}

/** The other way round: a button that looks like a link, inside a sentence. */
export function TextButton({ quiet, className, ...rest }: TextButtonProps) {
  const look = { className: `${styles.text} ${className ?? ""}`, "data-quiet": quiet || undefined };
  return <PlainButton {...look} {...rest} />;
}
