import { plural } from "@quillmere/schema/words.ts";
import { ChevronDown, Search } from "lucide-react";
import { useState } from "react";
import { flushSync } from "react-dom";
import { QuietButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { PlainButton } from "../controls/plain-button.tsx";
import { usePlatform } from "../keyboard/shortcut.tsx";
import { type KeyHost, keyLabel } from "../keyboard/shortcuts.ts";
import { PlaceIcon } from "../marks/place-icon.tsx";
import { Popover } from "../menus/popover.tsx";
import { tabIcon } from "./tab-kinds.ts";
import styles from "./tab-search.module.css";
import type { Tab } from "./tab-set.ts";
import { findTabs, titleOf } from "./tab-words.ts";
import { useTabs } from "./tabs-provider.tsx";

/** Finds an open tab, or one that was closed lately. */
export function TabSearch({ host }: { host: KeyHost }) {
  const tabs = useTabs();
  const platform = usePlatform();
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState("");
  if (!tabs) return null;

  const { tabs: open, closed, activeId } = tabs.state;
  const found = findTabs(open, query);
  const toggle = (next: boolean) => {
    setOpen(next);
    setQuery("");
  };
  const choose = (run: () => void) => () => {
    // First, for the tab's screen cannot take the focus from behind it.
    flushSync(() => toggle(false));
    run();
  };
  const [first] = found;
  return (
    <Popover
      label="Search open tabs"
      align="end"
      width={360}
      open={isOpen}
      onOpenChange={toggle}
      trigger={
        <QuietButton className={styles.trigger} aria-label={`Search ${open.length} open tabs`}>
          {plural(open.length, "tab")}
          <ChevronDown size={12} />
        </QuietButton>
      }
    >
      <TextField
        className={styles.field}
        icon={<Search />}
        label="Search open tabs"
        placeholder="Search open tabs"
        value={query}
        onValueChange={setQuery}
        onEnter={first && choose(() => tabs.activate(first.id))}
      />
      <div className={styles.list}>
        <h3>Open</h3>
        {!first && <p>No open tab matches.</p>}
        {found.map((tab) => (
          <TabRow
            key={tab.id}
            tab={tab}
            isActive={tab.id === activeId}
            onChoose={choose(() => tabs.activate(tab.id))}
          />
        ))}
        {closed.length > 0 && <h3>Recently closed</h3>}
        {closed.map((tab, index) => (
          <TabRow key={tab.id} tab={tab} isClosed onChoose={choose(() => tabs.reopen(index))} />
        ))}
      </div>
      <PlainButton
        className={styles.reopen}
        disabled={closed.length === 0}
        onClick={choose(() => tabs.reopen())}
      >
        Reopen closed
        <span>{keyLabel("reopenTab", host, platform)}</span>
      </PlainButton>
    </Popover>
  );
}

interface TabRowProps {
  tab: Tab;
  isActive?: boolean;
  isClosed?: boolean;
  onChoose: () => void;
}

function TabRow({ tab, isActive, isClosed, onChoose }: TabRowProps) {
  return (
    <PlainButton
      className={styles.row}
      aria-current={isActive ? "page" : undefined}
      data-closed={isClosed}
      onClick={onChoose}
    >
      <PlaceIcon kind={tabIcon(tab)} agent={tab.agent} />
      {tab.idText && <span className={styles.reference}>{tab.idText}</span>}
      <span className={styles.title}>{titleOf(tab)}</span>
      {!isClosed && tab.pinned && <span className={styles.pinned}>Pinned</span>}
    </PlainButton>
  );
}
