import { X } from "lucide-react";
import { type DragEvent, type MouseEvent, useRef, useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { useLostFocus } from "../keyboard/lost-focus.ts";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { keyLabel, type Platform } from "../keyboard/shortcuts.ts";
import { PlaceIcon } from "../marks/place-icon.tsx";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import type { MenuEntry } from "../menus/entries.ts";
import styles from "./tab-bar.module.css";
import type { Tab } from "./tab-set.ts";
import { tabLabel, titleOf } from "./tab-words.ts";
import type { TabsApi } from "./tabs-provider.tsx";

const MIDDLE_BUTTON = 1;

export interface TabItemProps {
  tab: Tab;
  tabs: TabsApi;
  /** The tab that is being dragged, if any. */
  draggedId: string | undefined;
  onDrag: (id: string | undefined) => void;
  /** The tab went with the focus in it. */
  onLostFocus: () => void;
}

export function TabItem({ tab, tabs, draggedId, onDrag, onLostFocus }: TabItemProps) {
  const platform = usePlatform();
  const element = useRef<HTMLDivElement>(null);
  useLostFocus(element, onLostFocus);
  const [isOver, setOver] = useState(false);
  const label = tabLabel(tab);
  const isActive = tab.id === tabs.state.activeId;

  const activate = (event: MouseEvent) => {
    if (!event.metaKey && !event.ctrlKey) tabs.activate(tab.id);
  };
  const drop = (event: DragEvent) => {
    event.preventDefault();
    if (draggedId) tabs.move(draggedId, tab.id);
    setOver(false);
    onDrag(undefined);
  };
  return (
    <ContextMenuArea
      label={label}
      entries={tabEntries(tab, tabs, platform)}
      width={230}
      className={tab.pinned ? styles.pinnedSlot : styles.slot}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its buttons and its menu do the same by key */}
      <div
        ref={element}
        className={styles.tab}
        data-active={isActive || undefined}
        data-dragged={draggedId === tab.id || undefined}
        data-drop={(isOver && draggedId !== undefined && draggedId !== tab.id) || undefined}
        draggable
        onDragStart={(event) => {
          event.dataTransfer.effectAllowed = "move";
          onDrag(tab.id);
        }}
        onDragOver={(event) => {
          if (!draggedId) return;
          event.preventDefault();
          setOver(true);
        }}
        onDragLeave={() => setOver(false)}
        onDrop={drop}
        onDragEnd={() => onDrag(undefined)}
        onMouseDown={(event) => {
          if (event.button === MIDDLE_BUTTON) event.preventDefault();
        }}
        onAuxClick={(event) => {
          if (event.button === MIDDLE_BUTTON) tabs.close(tab.id);
        }}
      >
        <PlainButton
          className={styles.open}
          title={label}
          aria-label={label}
          aria-current={isActive ? "page" : undefined}
          onClick={activate}
        >
          <PlaceIcon kind={tab.kind} agent={tab.agent} />
          {!tab.pinned && tab.idText && <span className={styles.reference}>{tab.idText}</span>}
          {!tab.pinned && <span className={styles.title}>{titleOf(tab)}</span>}
        </PlainButton>
        {!tab.pinned && (
          <PlainButton
            className={styles.close}
            aria-label={`Close ${label}`}
            title={`Close (${keyLabel("closeTab", "desktop", platform)})`}
            onClick={() => tabs.close(tab.id)}
          >
            <X size={12} />
          </PlainButton>
        )}
      </div>
    </ContextMenuArea>
  );
}

function tabEntries(tab: Tab, tabs: TabsApi, platform: Platform): MenuEntry[] {
  const keys = (action: string) => keyLabel(action, "desktop", platform);
  return [
    { label: tab.pinned ? "Unpin tab" : "Pin tab", onSelect: () => tabs.togglePin(tab.id) },
    {
      label: "Close tab",
      disabled: tab.pinned,
      keys: keys("closeTab"),
      onSelect: () => tabs.close(tab.id),
    },
    { label: "Close other tabs", onSelect: () => tabs.closeOthers(tab.id) },
    {
      label: "Reopen closed tab",
      disabled: tabs.state.closed.length === 0,
      keys: keys("reopenTab"),
      onSelect: () => tabs.reopen(),
    },
  ];
}
