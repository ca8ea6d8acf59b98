import { BRAND_COLORS, type MarkPalette } from "./mark.ts";

/** A length in em, with an optional part in px and an optional lower bound in em. */
export interface WordmarkLength {
  em: number;
  px?: number;
  minEm?: number;
}

/** The product's name with the mark in place of its first letter. */
export const LOCKUP = {
  wordmark: "Quillmere",
  markStandsFor: "Q",
  weight: 600,
  markEm: 0.7,
  markDropEm: 0.07,
  cut: "dots",
  spacing: {
    text: {
      before: { em: 0.03 },
      after: { em: 0.03, px: 0.723 },
      tracking: { em: -0.0722, px: 0.731 },
    },
  },
} as const;

export function wordmarkCss({ em, px, minEm }: WordmarkLength): string {
  const length = px === undefined ? `${em}em` : `calc(${em}em + ${px}px)`;
  return minEm === undefined ? length : `max(${minEm}em, ${length})`;
}

/** The letters drawn after the mark. */
export function wordmarkTail(): string {
  return LOCKUP.wordmark.slice(LOCKUP.markStandsFor.length);
}

export function wordmarkColor(palette: MarkPalette): string {
  return palette === "light" ? BRAND_COLORS.focus : BRAND_COLORS.onDarkFocus;
}
