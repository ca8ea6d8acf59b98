import { X } from "lucide-react";
import { type MouseEvent, useRef } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { useLostFocus } from "../keyboard/lost-focus.ts";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { type KeyHost, keyLabel } from "../keyboard/shortcuts.ts";
import { PlaceIcon } from "../marks/place-icon.tsx";
import { ContextMenuArea } from "../menus/context-menu.tsx";
import type { MenuEntry } from "../menus/entries.ts";
import styles from "./tab-bar.module.css";
import { tabIcon } from "./tab-kinds.ts";
import type { Tab } from "./tab-set.ts";
import { tabLabel, titleOf } from "./tab-words.ts";
import type { TabsApi } from "./tabs-provider.tsx";
import { type TabDrag, useTabDrag } from "./use-tab-drag.ts";

const MIDDLE_BUTTON = 1;

export interface TabItemProps {
  tab: Tab;
  tabs: TabsApi;
  host: KeyHost;
  drag: TabDrag;
  /** The tab went with the focus in it. */
  onLostFocus: () => void;
}

export function TabItem({ tab, tabs, host, drag, onLostFocus }: TabItemProps) {
  const platform = usePlatform();
  const keys = (action: string) => keyLabel(action, host, platform);
  const element = useRef<HTMLDivElement>(null);
  useLostFocus(element, onLostFocus);
  const dragProps = useTabDrag(tab, tabs, drag);
  const label = tabLabel(tab);
  const isActive = tab.id === tabs.state.activeId;

  const activate = (event: MouseEvent) => {
    if (!event.metaKey && !event.ctrlKey) tabs.activate(tab.id);
  };
  return (
    <ContextMenuArea
      label={label}
      entries={tabEntries(tab, tabs, keys)}
      width={230}
      className={tab.pinned ? styles.pinnedSlot : styles.slot}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its buttons and its menu do the same by key */}
      <div
        ref={element}
        className={styles.tab}
        data-active={isActive || undefined}
        {...dragProps}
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
          <PlaceIcon kind={tabIcon(tab)} agent={tab.agent} />
          {!tab.pinned && tab.idText && <span className={styles.reference}>{tab.idText}</span>}
          {!tab.pinned && <span className={styles.title}>{titleOf(tab)}</span>}
        </PlainButton>
        {!tab.pinned && (
          <PlainButton
            className={styles.close}
            aria-label={`Close ${label}`}
            title={`Close (${keys("closeTab")})`}
            onClick={() => tabs.close(tab.id)}
          >
            <X size={12} />
          </PlainButton>
        )}
      </div>
    </ContextMenuArea>
  );
}

function tabEntries(tab: Tab, tabs: TabsApi, keys: (action: string) => string): MenuEntry[] {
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
