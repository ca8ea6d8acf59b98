/** The colours of a window before its page paints, and of the row with its buttons. */
export interface Ground {
  background: string;
  symbols: string;
}

const DARK: Ground = { background: "#1b1c1f", symbols: "#c4c6cc" };
const LIGHT: Ground = { background: "#f5f6f7", symbols: "#4a4c52" };

export function groundColor(isDark: boolean): Ground {
  return isDark ? DARK : LIGHT;
}
