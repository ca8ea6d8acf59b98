import type { ComponentProps } from "react";
import styles from "./glyph.module.css";

export interface GlyphProps extends ComponentProps<"span"> {
  /** Read out, and shown on hover. */
  label: string;
  /** What it is coloured by: the name of a priority or of a status. */
  tone: string;
}

/** The frame of a drawing in a box of 16 by 16. */
export function Glyph({ label, tone, className, children, ...rest }: GlyphProps) {
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={`${styles.glyph} ${className ?? ""}`}
      data-tone={tone}
      {...rest}
    >
      <svg viewBox="0 0 16 16" aria-hidden focusable={false}>
        {children}
      </svg>
    </span>
  );
}
