import { type ReactNode, useState } from "react";
import { ResizeEdge } from "../../controls/resize-edge.tsx";
import {
  heldPanelWidth,
  maxPanelWidth,
  PANEL_MIN,
  panelWidthAfterKey,
  readPanelWidth,
  writePanelWidth,
} from "./panel-width.ts";
import styles from "./plain-conversation.module.css";

export interface SidePanelProps {
  /** Of the thread and the panel together, in px; undefined until the browser tells it. */
  viewWidth: number | undefined;
  children: ReactNode;
}

/** A column beside the thread, as wide as the person made it last. */
export function SidePanel({ viewWidth, children }: SidePanelProps) {
  const [chosen, setChosen] = useState(readPanelWidth);
  const width = heldPanelWidth(chosen, viewWidth);
  const resize = (next: number) => {
    const held = heldPanelWidth(next, viewWidth);
    setChosen(held);
    writePanelWidth(held);
  };
  return (
    <div className={styles.panel} style={{ width }}>
      <ResizeEdge
        label="Resize the changes panel"
        width={width}
        min={PANEL_MIN}
        max={maxPanelWidth(viewWidth)}
        side="left"
        onDrag={resize}
        widthAfterKey={({ key }) => panelWidthAfterKey(key, width)}
        onKeyWidth={resize}
      />
      {children}
    </div>
  );
}
