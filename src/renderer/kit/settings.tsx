/*
 * Fills the settings frame with one sample of each kind of block: rows with switches and a link,
 * an empty section, members, a pending invitation and agents. The people and agents are fixed
 * records typed by the schema's row types, so a change to those types shows up here when types are
 * checked. Local state covers the chosen section and one switch. Choosing a section moves the mark
 * in the frame, while the blocks inside remain the same.
 */
import type { AgentRow } from "@quillmere/schema/procedures/agents.ts";
import type { PersonRow } from "@quillmere/schema/procedures/people.ts";
import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { SettingsAgents } from "@quillmere/ui/settings/agent-roster.tsx";
import { SettingsMembers, SettingsPendingRows } from "@quillmere/ui/settings/people-roster.tsx";
import { SettingsFrame } from "@quillmere/ui/settings/settings-frame.tsx";
import {
  SettingsEmpty,
  SettingsLinkRow,
  SettingsRow,
  SettingsRows,
  SettingsSectionBlock,
  SettingsSwitch,
} from "@quillmere/ui/settings/settings-rows.tsx";
import { useState } from "react";
import { Framed, Group } from "./group.tsx";

/**
 * The keys are what `onSelect` hands back and `current` is compared by. `general` is also the
 * first value of `section`, so the two change together.
 */
const SECTIONS = [
  { key: "general", label: "General" },
  { key: "this-mac", label: "This machine" },
  { key: "account", label: "Account" },
  { key: "people", label: "People" },
];

/**
 * Defaults, spread first in each person so that later fields win. Ada Moreno ends up with 1 open
 * item and 41 sessions, but keeps `member: true` from here.
 */
const WORK = { member: true, sharedThroughGit: false, openItemCount: 0, sessionCount: 0 };

/**
 * The rows cover a full member, one with neither a name nor a last activity, and someone who is no
 * member but shares through git.
 */
const PEOPLE: PersonRow[] = [
  {
    ...WORK,
    principalId: "1",
    displayName: "Ada Moreno",
    openItemCount: 1,
    sessionCount: 41,
    lastActiveAt: "2026-01-05T10:00:00.000Z",
  },
  { ...WORK, principalId: "2", displayName: null, lastActiveAt: null },
  {
    ...WORK,
    principalId: "3",
    displayName: "Tomas Lind",
    member: false,
    sharedThroughGit: true,
    sessionCount: 1,
    lastActiveAt: null,
  },
];

/**
 * `sessionCount` is not the length of `recentSessions`: here it is 12 with two listed. The second
 * has a null title, which the roster has to cope with.
 */
const AGENTS: AgentRow[] = [
  {
    entityId: "1",
    agent: "claude-code",
    sessionCount: 12,
    lastSessionAt: "2026-01-05T10:00:00.000Z",
    recentSessions: [
      { entityId: "1", sessionId: "a", title: "Move invoice totals to cents" },
      { entityId: "2", sessionId: "0d5c1f7e-2b", title: null },
    ],
  },
];

/**
 * `as const` keeps `status` as the literal "invited"; without it the type would widen to string.
 */
const INVITED = {
  status: "invited",
  label: "Invited",
  next: "They join with the link in their invitation.",
} as const;

export function Settings() {
  const [section, setSection] = useState("general");
  // `setOn` goes to both switches, but just the first one shows `isOn`. The disabled one is held
  // at false.
  const [isOn, setOn] = useState(true);
  return (
    <Group title="Settings" wide>
      <Framed>
        <div style={{ height: 620 }}>
          <SettingsFrame items={SECTIONS} current={section} onSelect={setSection}>
            <SettingsSectionBlock
              title="Updates"
              count="5 of 6 done"
              detail="Quillmere looks for them by itself."
              action={<SecondaryButton size="small">Look now</SecondaryButton>}
            >
              <SettingsRows>
                <SettingsRow title="Version" detail="Quillmere is up to date.">
                  0.1.0
                </SettingsRow>
                <SettingsRow title="Send anonymous counts">
                  <SettingsSwitch on={isOn} onChange={setOn} label="Send anonymous counts" />
                </SettingsRow>
                <SettingsRow title="Cannot change">
                  <SettingsSwitch on={false} onChange={setOn} label="Cannot change" disabled />
                </SettingsRow>
                <SettingsLinkRow href="/people" title="People" detail="3 members" />
              </SettingsRows>
            </SettingsSectionBlock>
            <SettingsEmpty title="No agents seen yet" body="Agents appear here." />
            <SettingsMembers people={PEOPLE} onInvite={() => undefined} />
            <SettingsRows>
              <SettingsPendingRows rows={[{ key: "1", name: "ben@x.dev", status: INVITED }]} />
            </SettingsRows>
            <SettingsAgents agents={AGENTS} />
          </SettingsFrame>
        </div>
      </Framed>
    </Group>
  );
}
