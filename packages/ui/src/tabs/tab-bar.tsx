import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { IconButton } from "../controls/icon-button.tsx";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { keyLabel } from "../keyboard/shortcuts.ts";
import styles from "./tab-bar.module.css";
import { TabItem } from "./tab-item.tsx";
import { TabSearch } from "./tab-search.tsx";
import { useTabs } from "./tabs-provider.tsx";

/** The strip of open tabs over the main panel. */
export function TabBar({ onNewTab }: { onNewTab: () => void }) {
  const tabs = useTabs();
  const platform = usePlatform();
  const strip = useRef<HTMLElement>(null);
  const needsFocus = useRef(false);
  const [draggedId, setDraggedId] = useState<string>();
  const activeId = tabs?.state.activeId;
  const count = tabs?.state.tabs.length;

  useEffect(() => {
    if (!activeId || !count) return;
    const active = strip.current?.querySelector<HTMLElement>("[aria-current]");
    active?.scrollIntoView({ block: "nearest", inline: "nearest" });
    if (needsFocus.current) active?.focus();
    needsFocus.current = false;
  }, [activeId, count]);

  if (!tabs) return null;
  return (
    <div className={styles.bar}>
      <nav ref={strip} aria-label="Open tabs" className={styles.strip}>
        {tabs.state.tabs.map((tab) => (
          <TabItem
            key={tab.id}
            tab={tab}
            tabs={tabs}
            draggedId={draggedId}
            onDrag={setDraggedId}
            onFocusGone={() => {
              needsFocus.current = true;
            }}
          />
        ))}
        <span className={styles.gap} />
      </nav>
      <div className={styles.end}>
        <IconButton
          label="Open a new tab"
          title={`New tab (${keyLabel("newTab", "desktop", platform)})`}
          onClick={onNewTab}
        >
          <Plus strokeWidth={1.75} aria-hidden />
        </IconButton>
        <TabSearch />
      </div>
    </div>
  );
}
