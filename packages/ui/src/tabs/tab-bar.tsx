import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { IconButton } from "../controls/icon-button.tsx";
import { useWidth } from "../diff/use-width.ts";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { type KeyHost, keyLabel } from "../keyboard/shortcuts.ts";
import styles from "./tab-bar.module.css";
import { TabItem } from "./tab-item.tsx";
import { TabSearch } from "./tab-search.tsx";
import { useTabs } from "./tabs-provider.tsx";

export interface TabBarProps {
  /** Whose keys it shows. */
  host?: KeyHost;
  /** A narrow layout has no bar. */
  hideBelowMd?: boolean;
  /** Else the button opens a new tab. */
  onNewTab?: () => void;
}

/** The strip of open tabs over the main panel. */
export function TabBar({ host = "web", hideBelowMd = false, onNewTab }: TabBarProps) {
  const tabs = useTabs();
  const platform = usePlatform();
  const strip = useRef<HTMLElement>(null);
  const newTab = useRef<HTMLButtonElement>(null);
  const hasLostFocus = useRef(false);
  const [draggedId, setDraggedId] = useState<string>();
  const [measure, width] = useWidth();
  const activeId = tabs?.state.activeId;
  const count = tabs?.state.tabs.length;

  useEffect(() => {
    if (count === undefined) return;
    const active = strip.current?.querySelector<HTMLElement>("[aria-current]");
    const next = activeId ? active : newTab.current;
    next?.scrollIntoView({ block: "nearest", inline: "nearest" });
    if (hasLostFocus.current) next?.focus();
    hasLostFocus.current = false;
  }, [activeId, count, width]);

  if (!tabs) return null;
  return (
    <div ref={measure} className={styles.bar} data-hide-below-md={hideBelowMd || undefined}>
      <nav ref={strip} aria-label="Open tabs" className={styles.strip}>
        {tabs.state.tabs.map((tab) => (
          <TabItem
            key={tab.id}
            tab={tab}
            tabs={tabs}
            host={host}
            drag={{ draggedId, onDrag: setDraggedId }}
            onLostFocus={() => {
              hasLostFocus.current = true;
            }}
          />
        ))}
        <span className={styles.gap} />
      </nav>
      <div className={styles.end}>
        <IconButton
          ref={newTab}
          label="Open a new tab"
          aria-description={keyLabel("newTab", host, platform)}
          title={`New tab (${keyLabel("newTab", host, platform)})`}
          onClick={onNewTab ?? tabs.openNew}
        >
          <Plus />
        </IconButton>
        <TabSearch host={host} />
      </div>
    </div>
  );
}
