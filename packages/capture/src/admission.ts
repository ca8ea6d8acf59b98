import type { SessionLineage } from "@quillmere/schema/events/session.ts";
import type { Parent, SessionFact } from "./harness/fact.ts";
import type { Positions } from "./positions.ts";
import type { Repositories } from "./repositories.ts";
import type { Origin } from "./writer.ts";

/** How long a subagent waits for its parent's file to say which call started it. */
const PARENT_WAIT_MS = 10_000;

/** Whether a session is captured, decided once by its first folder. */
export type Admission =
  | { kind: "ours"; origin: Origin; repository: string }
  | { kind: "foreign" }
  /** A subagent of a call that nobody knows, or not yet. */
  | { kind: "orphan" }
  /** Too early, or another process reads this repository: ask again. */
  | { kind: "later" };

export interface AdmissionOptions {
  positions: Positions;
  repositories: Repositories;
  /** Whether this process is the one that reads the repository. */
  holds(repository: string): boolean;
  now(): number;
}

export async function admit(
  { session, folder, parent, forkedFrom }: SessionFact,
  harness: string,
  { positions, repositories, holds, now }: AdmissionOptions,
): Promise<Admission> {
  const spawner = parent && positions.notes(parent.session);
  const repository = spawner?.repository ?? (await repositories.repositoryOf(folder));
  if (!repository) return { kind: "foreign" };
  if (!holds(repository)) return { kind: "later" };
  const isYoung = now() - Date.parse(parent?.startedAt ?? "") < PARENT_WAIT_MS;
  const lineage = parent && lineageOf(parent, positions, isYoung);
  if (parent && !lineage) return { kind: isYoung ? "later" : "orphan" };
  const origin: Origin = {
    session,
    harness,
    folder,
    remote: await repositories.remoteOf(repository),
    parent: lineage,
    forkedFrom,
  };
  const root = lineage?.rootSessionId ?? session;
  const known = positions.notes(session);
  positions.note(session, { ...known, harness, folder, repository, root });
  return { kind: "ours", origin, repository };
}

function lineageOf(
  parent: Parent,
  positions: Positions,
  isYoung: boolean,
): SessionLineage | undefined {
  const spawn =
    positions.spawnOf(parent) ?? (isYoung ? undefined : positions.likelySpawnOf(parent));
  const spawnToolUseId = spawn?.toolUseId ?? (isYoung ? undefined : parent.toolUseId);
  if (!spawnToolUseId) return undefined;
  return {
    sessionId: parent.session,
    rootSessionId: positions.notes(parent.session)?.root ?? parent.session,
    spawnToolUseId,
    agentType: parent.agentType ?? spawn?.agentType ?? "agent",
    description: spawn?.description,
    harnessAgentId: parent.agentId,
  };
}
