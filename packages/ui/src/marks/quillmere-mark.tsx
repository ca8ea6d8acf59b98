import {
  cutForPx,
  MARK,
  type MarkCut,
  type MarkPalette,
  markShapes,
} from "@quillmere/brand/mark.ts";
import type { CSSProperties } from "react";

export interface QuillmereMarkProps {
  /** Its width and height in px. */
  size?: number;
  palette: MarkPalette;
  cut?: MarkCut;
  className?: string;
  style?: CSSProperties;
}

/** The product's mark. Its size decides the cut, unless one is asked for. */
export function QuillmereMark({ size, palette, cut, className, style }: QuillmereMarkProps) {
  const shown = cut ?? cutForPx(size ?? MARK.viewBox);
  return (
    <svg
      viewBox={`0 0 ${MARK.viewBox} ${MARK.viewBox}`}
      width={size}
      height={size}
      className={className}
      style={style}
      data-cut={shown}
      data-palette={palette}
      aria-hidden
      focusable={false}
    >
      {markShapes(shown, palette).map((shape) => (
        <circle key={`${shape.cx} ${shape.cy} ${shape.r}`} {...shape} />
      ))}
    </svg>
  );
}
