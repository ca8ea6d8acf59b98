/** The colours of the mark: the ring of dots ("team") and the disc in its centre ("focus"). */
export const BRAND_COLORS = {
  team: "#5B5BD6",
  focus: "#16161A",
  onDark: "#8F8FF0",
  onDarkFocus: "#FFFFFF",
} as const;

/** The mark's geometry, in units of a square box of 32. */
export const MARK = {
  viewBox: 32,
  center: 16,
  dotCount: 8,
  ringRadius: 12.9,
  dotRadius: 3.1,
  focusRadius: 5.7,
  smallCutMaxPx: 20,
} as const;

/** The cut for small sizes, where eight dots would merge: one solid ring and a smaller disc. */
export const RING_CUT = { stroke: 5.75, focusRadius: 4.9 } as const;

export type MarkCut = "dots" | "ring";
export type MarkPalette = "light" | "dark";

/** A circle of the mark. A ring has the fill "none" and a stroke. */
export interface MarkShape {
  cx: number;
  cy: number;
  r: number;
  fill: string;
  stroke?: string;
  strokeWidth?: number;
}

export function cutForPx(px: number): MarkCut {
  return px <= MARK.smallCutMaxPx ? "ring" : "dots";
}

/** The circles to draw, the outer ink first and the centre disc last. */
export function markShapes(cut: MarkCut, palette: MarkPalette): MarkShape[] {
  const outer = palette === "light" ? BRAND_COLORS.team : BRAND_COLORS.onDark;
  const disc: MarkShape = {
    cx: MARK.center,
    cy: MARK.center,
    r: cut === "ring" ? RING_CUT.focusRadius : MARK.focusRadius,
    fill: palette === "light" ? BRAND_COLORS.focus : BRAND_COLORS.onDarkFocus,
  };
  return [...(cut === "ring" ? [ring(outer)] : dots(outer)), disc];
}

function ring(ink: string): MarkShape {
  return {
    cx: MARK.center,
    cy: MARK.center,
    r: rounded(MARK.viewBox / 2 - RING_CUT.stroke / 2),
    fill: "none",
    stroke: ink,
    strokeWidth: RING_CUT.stroke,
  };
}

/** The first dot stands straight above the centre, the others follow clockwise. */
function dots(ink: string): MarkShape[] {
  return Array.from({ length: MARK.dotCount }, (_, i) => {
    const angle = ((-90 + (360 / MARK.dotCount) * i) * Math.PI) / 180;
    return {
      cx: rounded(MARK.center + MARK.ringRadius * Math.cos(angle)),
      cy: rounded(MARK.center + MARK.ringRadius * Math.sin(angle)),
      r: MARK.dotRadius,
      fill: ink,
    };
  });
}

function rounded(value: number): number {
  return Math.round(value * 1000) / 1000;
}
