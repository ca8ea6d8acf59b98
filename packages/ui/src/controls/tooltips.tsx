import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { type ShownTitle, watchTitles } from "./title-watch.ts";
import { placeBeside, tooltipPlace } from "./tooltip-place.ts";
import styles from "./tooltips.module.css";

/** What a tooltip must not cover: it stands at its side. */
const ROWS = "[role='menu'], [role='listbox'], [data-tooltips='beside']";

/** Draws every `title` of the page in the app's own look. Stands once, near the root. */
export function Tooltips() {
  const [shown, setShown] = useState<ShownTitle>();
  useEffect(() => watchTitles(setShown), []);
  return shown && createPortal(<Tooltip {...shown} />, document.body);
}

function Tooltip({ text, element }: ShownTitle) {
  const tooltip = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!tooltip.current) return;
    const view = { width: window.innerWidth, height: window.innerHeight };
    const size = tooltip.current.getBoundingClientRect();
    const target = element.getBoundingClientRect();
    const menu = element.closest(ROWS)?.getBoundingClientRect();
    const place =
      (menu && placeBeside(target, menu, size, view)) ?? tooltipPlace(target, size, view);
    tooltip.current.style.translate = `${place.left}px ${place.top}px`;
  });
  return (
    <div ref={tooltip} role="tooltip" className={styles.tooltip}>
      {text}
    </div>
  );
}
