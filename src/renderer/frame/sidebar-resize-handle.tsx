import { ResizeEdge } from "@quillmere/ui/controls/resize-edge.tsx";
import { SIDEBAR_WIDTH } from "../../shared/shell-state.ts";
import { useSidebarResize } from "../shell/shell-context.ts";
import { widthAfterKey } from "./width-after-key.ts";

/** The sidebar's right edge. A drag shows its width at once and saves it at its end. */
export function SidebarResizeHandle() {
  const { width, preview, save } = useSidebarResize();
  return (
    <ResizeEdge
      label="Resize sidebar"
      title="Drag to resize. Double-click to reset."
      testId="sidebar-resize"
      width={width}
      {...SIDEBAR_WIDTH}
      side="right"
      onDrag={preview}
      onDragEnd={(last) => (last === undefined ? preview(undefined) : save(last))}
      widthAfterKey={(event) => widthAfterKey(event, width)}
      onKeyWidth={save}
      onDoubleClick={() => save(SIDEBAR_WIDTH.min)}
    />
  );
}
