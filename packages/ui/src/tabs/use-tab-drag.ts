import { type HTMLAttributes, useState } from "react";
import type { Tab } from "./tab-set.ts";
import type { TabsApi } from "./tabs-provider.tsx";

export interface TabDrag {
  /** The tab that is being dragged, if any. */
  draggedId: string | undefined;
  onDrag: (id: string | undefined) => void;
}

/** What lets a tab be dragged, and dropped just before another one. */
export function useTabDrag(tab: Tab, tabs: TabsApi, { draggedId, onDrag }: TabDrag) {
  const [isOver, setOver] = useState(false);
  const isDragged = draggedId === tab.id;
  const handlers: HTMLAttributes<HTMLElement> = {
    onDragStart: (event) => {
      event.dataTransfer.effectAllowed = "move";
      onDrag(tab.id);
    },
    onDragOver: (event) => {
      if (!draggedId) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop: (event) => {
      event.preventDefault();
      if (draggedId) tabs.move(draggedId, tab.id);
      setOver(false);
      onDrag(undefined);
    },
    onDragEnd: () => onDrag(undefined),
  };
  return {
    draggable: true,
    "data-dragged": isDragged || undefined,
    "data-drop": (isOver && draggedId !== undefined && !isDragged) || undefined,
    ...handlers,
  };
}
