import type { TeammateLiveRow } from "@quillmere/schema/bridge/teammates.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import type { SessionStatus } from "@quillmere/schema/session-status.ts";
import { type SidebarSession, sessionFromListRow } from "./sidebar-session.ts";

export const ADA = "8a1f0c9e-1b1f-4a2b-9f7a-000000000001";

/** A session of Ada's that runs, as the backend lists it. */
export function listRow(changes: Partial<SessionRow> = {}): SessionRow {
  return {
    sessionId: "s1",
    entityId: "e1",
    displayTitle: "Mend the totals",
    startedAt: "2026-11-04T09:00:00.000Z",
    lastEventAt: "2026-11-04T09:30:00.000Z",
    live: true,
    neverStarted: false,
    concluded: false,
    needsInput: false,
    attributes: { agent: "codex" },
    participants: [{ role: "starter", principalId: ADA, name: "Ada Moreno", kind: "human" }],
    work: { primary: null },
    repo: "fernhill/ledger",
    status: null,
    runsOn: "machine",
    sharedThroughGit: false,
    visibility: "workspace",
    outcome: null,
    lastAgentMessage: null,
    ...changes,
  };
}

/** A session that runs on a teammate's computer, as that tells of it. */
export function teammateRow(changes: Partial<TeammateLiveRow> = {}): TeammateLiveRow {
  return {
    sessionId: "theirs",
    person: { id: "priya", name: "Priya Nair" },
    agent: "codex",
    title: "Cache rates",
    repo: null,
    startedAt: "2026-11-04T08:00:00.000Z",
    lastEventAt: null,
    status: "running",
    lastLine: null,
    state: "live",
    heardAt: "2026-11-04T09:00:00.000Z",
    ...changes,
  };
}

/** Ada's, as a list of the window shows it to Ada. */
export function session(changes: Partial<SidebarSession> = {}): SidebarSession {
  const made = sessionFromListRow(listRow(), ADA);
  if (!made) throw new Error("The row names a session.");
  return { ...made, ...changes };
}

export const status = (changes: Partial<SessionStatus>): SessionStatus => ({
  state: "working",
  waitingFor: null,
  pr: null,
  reason: null,
  update: null,
  ...changes,
});

/** A store of a window's own. */
export function memoryStorage(entries: Record<string, string> = {}) {
  const kept = new Map(Object.entries(entries));
  return {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
}
