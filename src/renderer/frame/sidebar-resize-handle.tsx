import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { clampSidebarWidth, SIDEBAR_WIDTH } from "../../shared/shell-state.ts";
import { useSidebarResize } from "../shell/shell-context.ts";
import styles from "./sidebar-resize-handle.module.css";
import { widthAfterKey } from "./width-after-key.ts";

/** In px. */
interface Drag {
  startX: number;
  startWidth: number;
  last: number;
}

/** The sidebar's right edge. A drag shows its width at once and saves it at its end. */
export function SidebarResizeHandle() {
  const { width, preview, save } = useSidebarResize();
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
    drag.current.last = clampSidebarWidth(startWidth + clientX - startX);
    preview(drag.current.last);
  };
  const end = () => {
    if (!drag.current) return;
    const { startWidth, last } = drag.current;
    drag.current = undefined;
    if (last === startWidth) preview(undefined);
    else save(last);
  };
  const press = (event: KeyboardEvent) => {
    const next = widthAfterKey(event, width);
    if (next === undefined) return;
    event.preventDefault();
    save(next);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Resize sidebar"
      aria-valuemin={SIDEBAR_WIDTH.min}
      aria-valuemax={SIDEBAR_WIDTH.max}
      aria-valuenow={width}
      tabIndex={0}
      title="Drag to resize. Double-click to reset."
      className={styles.edge}
      data-testid="sidebar-resize"
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={press}
      onDoubleClick={() => save(SIDEBAR_WIDTH.min)}
    />
  );
}
