/*
 * Shows the building blocks of a screen in three groups: headers, the frames around content, and
 * the states a list or a read can be in. The data is fixed and the handlers passed in do nothing,
 * apart from the section tabs, whose choice is kept in local state. Nothing is loaded here, so the
 * failures and the skeleton are plain props and stay on view.
 */
import { PrimaryButton, QuietButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { KeyLegend } from "@quillmere/ui/controls/key-legend.tsx";
import { SectionTabs } from "@quillmere/ui/controls/section-tabs.tsx";
import { Facts } from "@quillmere/ui/screen/facts.tsx";
import { MetaLine } from "@quillmere/ui/screen/meta-line.tsx";
import { Centered, PageHeader } from "@quillmere/ui/screen/page-header.tsx";
import { ProblemBox } from "@quillmere/ui/screen/problem-box.tsx";
import { Rail, RailCaption } from "@quillmere/ui/screen/rail.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import {
  EmptyState,
  ListSkeleton,
  QuietNote,
  ScreenFailure,
} from "@quillmere/ui/screen/screen-states.tsx";
import { SideReadRetry } from "@quillmere/ui/screen/side-read.tsx";
import { useState } from "react";
import { Framed, Group } from "./group.tsx";

const ignore = () => undefined;

export function Headers() {
  // The three screen headers vary what may be left out: a number as detail with a place, a string
  // with a clickable title, and a long string without a place. The box of 150 px gives `Centered`
  // a height to centre in.
  return (
    <Group title="Headers">
      <Framed>
        <ScreenHeader place="projects" title="Projects" detail={12}>
          <PrimaryButton>New project</PrimaryButton>
        </ScreenHeader>
        <ScreenHeader place="projects" title="Projects" detail="Billing" onTitle={ignore} />
        <ScreenHeader title="Issues" detail="A line that is too long for its header gets shorter">
          <SecondaryButton keys="c">New issue</SecondaryButton>
        </ScreenHeader>
        <PageHeader
          title="Session"
          detail="0d5c1f7e"
          actions={<SecondaryButton>Fork</SecondaryButton>}
        />
        <div style={{ height: 150 }}>
          <Centered>
            <h2>Pick a session, or start one</h2>
            <PrimaryButton>New session</PrimaryButton>
          </Centered>
        </div>
      </Framed>
    </Group>
  );
}

/** What stands under a header, and at the foot of a list. */
export function Frames() {
  // Drives just the highlighted tab: what stands below the tabs is the same for each of the three
  // values. The first value has to equal one of the tab values, or no tab would match it.
  const [view, setView] = useState("conversation");
  return (
    <Group title="Section tabs, facts, key legend">
      <Framed>
        <SectionTabs
          label="Session view"
          value={view}
          onChange={setView}
          tabs={[
            { value: "conversation", label: "Conversation" },
            { value: "changes", label: "Changes", count: 4 },
            { value: "outcome", label: "Outcome" },
          ]}
        >
          <span style={{ color: "var(--run)" }}>Streaming</span>
        </SectionTabs>
        <div style={{ display: "flex" }}>
          <div style={{ flex: 1, padding: "16px 20px" }}>
            <MetaLine>
              <span>Led by Priya Nair</span>
              <span>12 open of 31</span>
            </MetaLine>
          </div>
          <Rail label="Details" width={200}>
            <Facts facts={FACTS} names={80} />
            <RailCaption action={<QuietButton size="small">Attach</QuietButton>}>Docs</RailCaption>
            Money and rounding
          </Rail>
        </div>
        <KeyLegend entries={KEYS}>all shortcuts</KeyLegend>
      </Framed>
      <ProblemBox title="The repository did not answer.">
        Check that this machine is online, then try again.
      </ProblemBox>
    </Group>
  );
}

/**
 * `FACTS` and `KEYS` stand below the component that reads them. That works because `Frames` reads
 * them when it renders, after the whole module has run. Reading them while the module loads, above
 * this line, would throw.
 */
const FACTS = [
  { name: "Harness", value: "Claude Code" },
  { name: "Repository", value: "ledger" },
  { name: "Started", value: "14m ago" },
];

/**
 * An entry may hold several keys for one action: J and K share the word "move".
 */
const KEYS = [
  { keys: ["J", "K"], what: "move" },
  { keys: ["↵"], what: "open" },
  { keys: ["X"], what: "select" },
];

export function States() {
  // The two failures show both values of `locked`. The one with `locked: true` is also given
  // `onBack`, next to the retry that both have.
  return (
    <Group title="Empty state, failed read, skeleton">
      <Framed>
        <EmptyState
          sentence="Nothing needs you right now."
          action={{ label: "Start a session", onClick: ignore }}
        />
      </Framed>
      <Framed>
        <ScreenFailure
          what="The projects did not load."
          failure={{ locked: false, message: "The service did not answer." }}
          onRetry={ignore}
        />
      </Framed>
      <Framed>
        <ScreenFailure
          what=""
          failure={{ locked: true, message: "" }}
          onRetry={ignore}
          onBack={ignore}
        />
      </Framed>
      <SideReadRetry label="Your issues did not load." onRetry={ignore} />
      <ListSkeleton rows={3} />
      <QuietNote>Sharing needs a hosted workspace.</QuietNote>
    </Group>
  );
}
