/** Of a project that has none. */
const DEFAULT_HUE = 250;

export const projectColor = (hue: number | null | undefined): string =>
  `oklch(0.7 0.15 ${hue ?? DEFAULT_HUE})`;
