/** Of a project that has none. */
const DEFAULT_HUE = 250;

/** Those that a new project may choose from, in degrees. */
export const PROJECT_HUES = [25, 65, 105, 155, 195, 230, 265, 305, 340] as const;

export const projectColor = (hue: number | null | undefined): string =>
  `oklch(0.7 0.15 ${hue ?? DEFAULT_HUE})`;
