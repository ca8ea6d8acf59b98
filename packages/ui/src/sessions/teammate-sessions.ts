import { harnessKey } from "@quillmere/schema/agent-stamp.ts";
import type { TeammateLiveRow, TeammatePublishedRow } from "@quillmere/schema/bridge/teammates.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { cleanSessionTitle, sessionTitleOr } from "@quillmere/schema/session-title.ts";
import type { RunState } from "../session-state/run-state.ts";
import { type SidebarSession, UNTITLED } from "./sidebar-session.ts";

/** Who knows of a session: this workspace, a teammate who runs it now, a repository's git. */
export interface SessionRowSources {
  own?: SidebarSession;
  live?: TeammateLiveRow;
  published?: TeammatePublishedRow;
}

/** Where a row leads: a session that this workspace holds, or one read from its person. */
export type OpenTarget =
  { kind: "session"; id: string } | { kind: "teammate"; sessionId: string; owner: string };

/** Silence is never a failure, and an open prompt is its owner's turn. */
export function liveRunState({
  state,
  status,
}: Pick<TeammateLiveRow, "state" | "status">): Pick<SidebarSession, "state" | "needsInput"> {
  const over = (word: RunState) => ({ state: word, needsInput: false });
  if (state === "ended") return over(status === "failed" ? "failed" : "ended");
  if (state === "offline") return over("left-open");
  if (status === "failed") return over("failed");
  if (status === "finished") return over("ended");
  return { state: "running", needsInput: status !== "running" };
}

/** "owner/name"; null for a folder without a remote. */
const teammateRepo = (repo: string | null) => repositoryIdentity(repo)?.fullName ?? null;

/** When a published session last moved. */
export const teammateWhen = ({
  endedAt,
  lastEventAt,
  published,
  createdAt,
}: TeammatePublishedRow): string | null => endedAt || lastEventAt || published || createdAt;

const NOTHING_KNOWN = {
  sharedThroughGit: false,
  private: false,
  issueRef: null,
  status: null,
  background: null,
  continuedOn: null,
  mine: false,
  starterKind: "human",
  unread: false,
} as const;

/** A session that has no title yet is known by its last words. */
export const liveTitle = ({ title, lastLine }: TeammateLiveRow): string =>
  cleanSessionTitle(title ?? "") || sessionTitleOr(lastLine, UNTITLED);

function liveTeammateSession(row: TeammateLiveRow): SidebarSession {
  const { state, needsInput } = liveRunState(row);
  const isOver = state === "ended" || state === "failed";
  return {
    ...NOTHING_KNOWN,
    id: row.sessionId,
    title: liveTitle(row),
    agent: row.agent,
    harness: harnessKey(row.agent) || null,
    repo: teammateRepo(row.repo),
    state,
    endedAt: isOver ? (row.lastEventAt ?? row.heardAt) : null,
    needsInput,
    waitingOn: needsInput ? "turn" : null,
    runsOn: "machine",
    activityAt: row.lastEventAt,
    startedAt: row.startedAt,
    starterName: row.person.name,
    starterId: row.person.id,
  };
}

function publishedTeammateSession(row: TeammatePublishedRow): SidebarSession {
  const when = teammateWhen(row);
  return {
    ...NOTHING_KNOWN,
    id: row.sessionId,
    title: sessionTitleOr(row.title, UNTITLED),
    agent: row.agent,
    harness: harnessKey(row.agent) || null,
    repo: teammateRepo(row.repo),
    state: row.endedAt ? "ended" : "left-open",
    endedAt: row.endedAt ?? null,
    needsInput: false,
    waitingOn: null,
    runsOn: null,
    sharedThroughGit: true,
    activityAt: when,
    startedAt: row.createdAt || when || new Date(0).toISOString(),
    starterName: row.by,
    starterId: row.owner,
  };
}

/** One row for each session, whoever knows of it. */
export function withTeammates(
  own: readonly SidebarSession[],
  live: readonly TeammateLiveRow[],
  published: readonly TeammatePublishedRow[],
): { sessions: readonly SidebarSession[]; sources: ReadonlyMap<string, SessionRowSources> } {
  const sources = new Map<string, SessionRowSources>();
  const add = (id: string, source: SessionRowSources) =>
    sources.set(id, { ...source, ...sources.get(id) });
  for (const session of own) add(session.id, { own: session });
  for (const row of live) add(row.sessionId, { live: row });
  for (const row of published) add(row.sessionId, { published: row });
  return { sessions: [...sources.values()].flatMap(rowOf), sources };
}

function rowOf(sources: SessionRowSources): SidebarSession[] {
  const { own, live, published } = sources;
  const row = shownOf(sources);
  if (!row) return [];
  const isShared = published !== undefined && !row.sharedThroughGit;
  // A record that nothing is added to stays the same one, and its row is not drawn again.
  if (own === row && !isShared) return [row];
  return [
    {
      ...row,
      sharedThroughGit: isShared || row.sharedThroughGit,
      ...(!openTarget({ own, live, published }) && { inert: true }),
    },
  ];
}

/** What a teammate runs right now is fresher than this workspace's copy. */
function shownOf({ own, live, published }: SessionRowSources): SidebarSession | undefined {
  if (own && (own.mine || !live)) return own;
  if (live) return liveTeammateSession(live);
  return published && publishedTeammateSession(published);
}

export function openTarget({ own, live, published }: SessionRowSources): OpenTarget | undefined {
  if (own) return { kind: "session", id: own.id };
  if (published) {
    return { kind: "teammate", sessionId: published.sessionId, owner: published.owner };
  }
  return live && { kind: "teammate", sessionId: live.sessionId, owner: live.person.id };
}
