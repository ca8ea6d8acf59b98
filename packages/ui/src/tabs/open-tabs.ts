import { activeTab, initialTabs, keepClosed, pinnedFirst, type TabsState } from "./tab-set.ts";
import { type TabAction, tabsReducer } from "./tabs-reducer.ts";

/** Where a tab set is kept. */
export interface TabsStore {
  /** An empty set when none is saved. It rejects when nobody can say what is saved. */
  load: () => Promise<TabsState>;
  /** Never fails: the window keeps its tabs either way. */
  save: (tabs: TabsState) => void;
}

export interface OpenTabsView {
  tabs: TabsState;
  /** Whether the saved tabs are there, or could not be read. */
  isRestored: boolean;
}

export interface OpenTabsStart {
  /** The saved set, when it was read before. */
  saved?: TabsState;
  /** Where the window was sent to. */
  arrival?: string;
}

/**
 * The tabs of one window. The saved set opens first; from then on each change is saved whole. When the
 * set could not be read, nothing is saved before a later try has read it: what is there stays there.
 */
export class OpenTabs {
  readonly #store: TabsStore;
  readonly #listeners = new Set<() => void>();
  #view: OpenTabsView;
  /** An idle set neither reads nor saves; one that was not read yet is read before it is saved. */
  #saving: "idle" | "unread" | "open" = "idle";
  #isLoading = false;

  constructor(store: TabsStore, { saved, arrival }: OpenTabsStart = {}) {
    this.#store = store;
    const tabs = showing(saved ?? initialTabs(), arrival);
    this.#view = { tabs, isRestored: saved !== undefined };
  }

  readonly view = (): OpenTabsView => this.#view;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  start(): void {
    this.#saving = this.#view.isRestored ? "open" : "unread";
    this.save();
  }

  stop(): void {
    this.#saving = "idle";
  }

  apply(action: TabAction): void {
    const tabs = tabsReducer(this.#view.tabs, action);
    if (tabs === this.#view.tabs) return;
    this.#show({ ...this.#view, tabs });
    if (this.#view.isRestored) this.save();
  }

  save(): void {
    if (this.#saving === "open") this.#store.save(this.#view.tabs);
    if (this.#saving === "unread") this.#load();
  }

  #load(): void {
    if (this.#isLoading) return;
    this.#isLoading = true;
    const take = (then: () => void) => {
      this.#isLoading = false;
      if (this.#saving === "unread") then();
    };
    this.#store.load().then(
      (saved) => take(() => this.#open(saved)),
      () => take(() => this.#openUnread()),
    );
  }

  #open(saved: TabsState): void {
    const { tabs, isRestored } = this.#view;
    const next = isRestored ? joined(saved, tabs) : showing(saved, activeTab(tabs)?.href);
    this.#saving = "open";
    this.#show({ tabs: next, isRestored: true });
    this.save();
  }

  /** The window works without the saved tabs, and asks for them once more at once. */
  #openUnread(): void {
    if (this.#view.isRestored) return;
    this.#show({ ...this.#view, isRestored: true });
    this.#load();
  }

  #show(view: OpenTabsView): void {
    this.#view = view;
    for (const listener of this.#listeners) listener();
  }
}

const showing = (tabs: TabsState, href: string | undefined): TabsState =>
  href === undefined ? tabs : tabsReducer(tabs, { type: "navigate", href });

/** Saved tabs that were read late come first, with those opened meanwhile behind them. */
function joined(saved: TabsState, { tabs, activeId, closed }: TabsState): TabsState {
  const opened = new Map(tabs.map((tab) => [tab.key, tab]));
  const kept = saved.tabs.map((tab) => {
    const same = opened.get(tab.key);
    opened.delete(tab.key);
    return same ? { ...tab, ...same, pinned: tab.pinned } : tab;
  });
  return {
    tabs: pinnedFirst([...kept, ...opened.values()]),
    activeId: activeId ?? saved.activeId,
    closed: keepClosed([...closed, ...saved.closed]),
  };
}
