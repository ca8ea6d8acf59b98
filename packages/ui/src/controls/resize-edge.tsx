import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import styles from "./resize-edge.module.css";

/** In px. */
interface Drag {
  startX: number;
  startWidth: number;
  last: number;
}

export interface ResizeEdgeProps {
  label: string;
  title?: string;
  testId?: string;
  /** Of the part that the edge belongs to, in px as all widths here. */
  width: number;
  min: number;
  max: number;
  /** The side of that part on which the edge lies. */
  side: "left" | "right";
  /** Each width that a drag passes, within the bounds. */
  onDrag: (width: number) => void;
  /** Undefined for a drag that ends where it began. */
  onDragEnd?: (width: number | undefined) => void;
  /** The width that a key asks for; undefined for every other key. */
  widthAfterKey: (event: KeyboardEvent) => number | undefined;
  onKeyWidth: (width: number) => void;
  onDoubleClick?: () => void;
}

/** An edge that the pointer and the keys move. */
export function ResizeEdge(props: ResizeEdgeProps) {
  const { label, title, testId, width, min, max, side, onDrag, onDragEnd, onDoubleClick } = props;
  const drag = useRef<Drag>(undefined);

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { startX: event.clientX, startWidth: width, last: width };
  };
  const move = ({ clientX }: PointerEvent) => {
    if (!drag.current) return;
    const { startX, startWidth } = drag.current;
    const moved = side === "right" ? clientX - startX : startX - clientX;
    drag.current.last = Math.round(Math.min(max, Math.max(min, startWidth + moved)));
    onDrag(drag.current.last);
  };
  const end = () => {
    if (!drag.current) return;
    const { startWidth, last } = drag.current;
    drag.current = undefined;
    onDragEnd?.(last === startWidth ? undefined : last);
  };
  const press = (event: KeyboardEvent) => {
    const next = props.widthAfterKey(event);
    if (next === undefined) return;
    event.preventDefault();
    props.onKeyWidth(next);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={width}
      tabIndex={0}
      title={title}
      className={styles.edge}
      data-side={side}
      data-testid={testId}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={press}
      onDoubleClick={onDoubleClick}
    />
  );
}
