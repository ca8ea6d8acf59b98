import type { AttentionCollision, AttentionPresence } from "@quillmere/schema/attention.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { laterTime } from "../read-models/latest.ts";

/** A live session and the files that it changed, relative to its repository. */
export interface LiveWork {
  sessionId: string;
  repo: string | null;
  startedAt: string;
  personName: string | null;
  harness: string | null;
  /** The files changed since a time. */
  filesSince(since: string): readonly string[];
}

/** By session: the other live sessions that changed the same files since both started. */
export function findCollisions(works: readonly LiveWork[]): Map<string, AttentionCollision> {
  const byRepository = Map.groupBy(works, ({ repo }) => repositoryIdentity(repo)?.key);
  byRepository.delete(undefined);
  const collisions = new Map<string, AttentionCollision>();
  for (const neighbours of byRepository.values()) {
    for (const work of neighbours) {
      const collision = collisionOf(work, neighbours);
      if (collision) collisions.set(work.sessionId, collision);
    }
  }
  return collisions;
}

function collisionOf(
  work: LiveWork,
  neighbours: readonly LiveWork[],
): AttentionCollision | undefined {
  const shared = neighbours
    .filter((other) => other !== work)
    .map((other) => {
      const since = laterTime(work.startedAt, other.startedAt);
      const theirs = new Set(other.filesSince(since));
      return { other, files: work.filesSince(since).filter((path) => theirs.has(path)) };
    })
    .filter(({ files }) => files.length > 0);
  if (shared.length === 0) return undefined;
  return {
    files: [...new Set(shared.flatMap(({ files }) => files))]
      .slice(0, 20)
      .map((path) => path.slice(0, 1000)),
    with: shared
      .slice(0, 20)
      .map(({ other: { sessionId, personName, harness } }) => ({ sessionId, personName, harness })),
  };
}

/** What a teammate's computer told of a session that is open there. */
export function workFromRelay(row: AttentionPresence["sessions"][number]): LiveWork {
  const { sessionId, repo, startedAt, person, harness, editing } = row;
  return {
    sessionId,
    repo,
    startedAt,
    personName: person.name,
    harness,
    filesSince: () => editing,
  };
}
