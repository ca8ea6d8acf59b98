import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { CommandPalette } from "@quillmere/ui/palette/command-palette.tsx";
import type { PaletteKind } from "@quillmere/ui/palette/search-hits.ts";
import { OpenTabs } from "@quillmere/ui/tabs/open-tabs.ts";
import { TabBar } from "@quillmere/ui/tabs/tab-bar.tsx";
import { initialTabs, type TabsState } from "@quillmere/ui/tabs/tab-set.ts";
import { TabsProvider, useTabsArrival } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { type TabAction, tabsReducer } from "@quillmere/ui/tabs/tabs-reducer.ts";
import { useState } from "react";
import { Framed, Group, Row } from "./group.tsx";

const OPENED = [
  { type: "navigate", href: "/home", makeId: () => "home" },
  { type: "togglePin", id: "home" },
  { type: "navigate", href: "/issues/FER-128" },
  { type: "navigate", href: "/sessions/s1" },
  { type: "meta", key: "session:s1", title: "Move invoice totals", agent: "claude-code" },
] as const satisfies TabAction[];
const TABS = new OpenTabs(
  { store: { load: () => null, save: () => undefined } },
  { saved: OPENED.reduce<TabsState>(tabsReducer, initialTabs()) },
);

const HITS: SearchHit[] = [
  { type: "issue", id: "1", ref: "FER-128", title: "Totals drift by a cent", score: 3 },
  { type: "session", id: "2", title: "Store line prices", subtitle: "codex", score: 2 },
  { type: "person", id: "3", title: "Ada Moreno", score: 1 },
];

/** What every window has around its screens. */
export function WindowParts() {
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState("cent");
  const [kind, setKind] = useState<PaletteKind>();
  const close = () => setOpen(false);
  return (
    <Group title="Tabs, palette" wide>
      <TabsProvider tabs={TABS}>
        <Framed>
          <TabBar hideBelowMd />
        </Framed>
        <Arrival />
      </TabsProvider>
      <Row>
        <SecondaryButton onClick={() => setOpen(true)}>Palette</SecondaryButton>
      </Row>
      {isOpen && (
        <CommandPalette
          query={query}
          kind={kind}
          onQuery={setQuery}
          onKind={setKind}
          onHit={close}
          onClose={close}
          answer={{ query, hits: HITS }}
          searching={false}
          error={false}
          items={[{ id: "1", group: "Actions", label: "New session", icon: "new", run: close }]}
          assistantKeys="⌘J"
        />
      )}
    </Group>
  );
}

/** A panel with addresses of its own tells the tabs where it is. */
function Arrival() {
  const arrive = useTabsArrival();
  return (
    <Row>
      <SecondaryButton onClick={() => arrive("/inbox")}>Go to Inbox</SecondaryButton>
    </Row>
  );
}
