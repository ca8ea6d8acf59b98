import { type DragEvent, useState } from "react";
import { dragHasFiles, filesOf } from "./transfer.ts";

/** Files dragged over an element. Its children tell of the drag too, so that its depth is counted. */
export function useFileDrop(isTaken: boolean, onDrop: (files: File[]) => void) {
  const [depth, setDepth] = useState(0);
  const takes = (event: DragEvent) => isTaken && dragHasFiles(event.dataTransfer);
  return {
    isOver: isTaken && depth > 0,
    handlers: {
      onDragEnter(event: DragEvent) {
        if (takes(event)) setDepth((now) => now + 1);
      },
      onDragOver(event: DragEvent) {
        if (!takes(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = "copy";
      },
      onDragLeave(event: DragEvent) {
        if (takes(event)) setDepth((now) => Math.max(0, now - 1));
      },
      onDrop(event: DragEvent) {
        if (!takes(event)) return;
        setDepth(0);
        const files = filesOf(event.dataTransfer);
        if (files.length === 0) return;
        event.preventDefault();
        onDrop(files);
      },
    },
  };
}
